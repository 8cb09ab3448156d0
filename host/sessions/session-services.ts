/**
 * The services of the host that the modules' extensions call from inside an agent process. Each conversation's process
 * gets one token a service, and a service answers only when its module is in the conversation's plan.
 */

interface SessionServiceDefinition {
  moduleId: string;
  /** In the texts of refusals. */
  label: string;
  /** Begins the names of the environment variables that tell an extension endpoint, session and token. */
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

/** One text a service: tokens, endpoints. */
export function forEachService(text: () => string): Record<SessionService, string> {
  return Object.fromEntries(SESSION_SERVICES.map((service) => [service, text()])) as Record<SessionService, string>;
}
