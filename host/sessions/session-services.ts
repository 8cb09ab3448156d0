/**
 * The services of the host that modules' extensions call from inside an agent process. Each conversation's process gets
 * one token for each service, and a service answers only if its module is in the conversation's plan.
 */

interface SessionServiceDefinition {
  moduleId: string;
  /** The name of the service in error messages. */
  label: string;
  /** The beginning of the names of the environment variables that give an extension its endpoint, session and token. */
  environmentPrefix: string;
}

const DEFINITIONS = {
  citation: {
    moduleId: 'com.orbanquel.citation',
    label: 'Citation',
    environmentPrefix: 'BRELK_CITATION',
  },
  spatial: {
    moduleId: 'com.orbanquel.spatial-analysis',
    label: 'Spatial Analysis',
    environmentPrefix: 'BRELK_SPATIAL',
  },
  video: {
    moduleId: 'com.orbanquel.video',
    label: 'Video',
    environmentPrefix: 'BRELK_VIDEO',
  },
  geo: {
    moduleId: 'com.orbanquel.geo',
    label: 'Geo',
    environmentPrefix: 'BRELK_GEO',
  },
  canvas: {
    moduleId: 'com.orbanquel.canvas',
    label: 'Canvas',
    environmentPrefix: 'BRELK_CANVAS',
  },
  moduleAuthoring: {
    moduleId: 'com.orbanquel.module-authoring',
    label: 'Module Authoring',
    environmentPrefix: 'BRELK_MODULE',
  },
  cad: {
    moduleId: 'com.orbanquel.cad',
    label: 'CAD',
    environmentPrefix: 'BRELK_CAD',
  },
  urbanRailVitality: {
    moduleId: 'com.orbanquel.urban-rail-vitality',
    label: 'Urban Rail Vitality',
    environmentPrefix: 'BRELK_URBAN_RAIL_VITALITY',
  },
} as const satisfies Record<string, SessionServiceDefinition>;

export type SessionService = keyof typeof DEFINITIONS;

export const SESSION_SERVICES = Object.keys(DEFINITIONS) as readonly SessionService[];

export const SERVICE_DEFINITIONS: Readonly<Record<SessionService, SessionServiceDefinition>> = DEFINITIONS;

/** Creates one text for each service, such as its token or its endpoint. */
export function forEachService(text: () => string): Record<SessionService, string> {
  return Object.fromEntries(SESSION_SERVICES.map((service) => [service, text()])) as Record<SessionService, string>;
}
