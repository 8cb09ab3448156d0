import type { ModuleAsset, ModulePresentation, ModuleType } from './module.ts';

/**
 * What the host reports about its modules: the overview of all of them, and those that a new conversation can choose
 * from.
 */

export interface PlatformOverview {
  /** Absolute paths, or empty texts for folders that the host didn't name. */
  storage: Record<'root' | 'scenario' | 'models' | 'settings' | 'modules' | 'logs', string>;
  modules: OverviewModule[];
  /** The module id is absent if the fault lies in a file that names no module, or in the plan behind the overview. */
  errors: { moduleId?: string; message: string }[];
}

export interface OverviewModule {
  id: string;
  name: string;
  version: string;
  type: ModuleType;
  presentation?: ModulePresentation;
  origin: ModuleOrigin;
  /** True for installed modules, false for built-in ones. */
  removable: boolean;
  enabled: boolean;
  dependencies: string[];
  /** This number and the next two count the entries in the manifest. */
  extensions: number;
  skills: number;
  nativeRuntimes: number;
  skillFiles: SkillFilePreview[];
  assets: ModuleAssetStatus[];
  /** Only modules with core tools have these. */
  toolDiagnostics?: ToolDiagnostic[];
}

export type ModuleOrigin = 'builtin' | 'installed' | 'external';

/** Contains the file's content, or the reason why there is none. */
export interface SkillFilePreview {
  /** Relative to the module's package. */
  entryPath: string;
  name: string;
  description?: string;
  content?: string;
  /** Whether the file continues after the end of the content. */
  truncated?: boolean;
  error?: string;
}

export interface ModuleAssetStatus {
  id: string;
  kind: ModuleAsset['kind'];
  configured: boolean;
  /** Whether the current plan contains this data. */
  active: boolean;
  /** The reason why the data can't be found or used. */
  error?: string;
}

/** Says whether the running agent offers a core tool as its module promises. */
export interface ToolDiagnostic {
  moduleId: string;
  toolId: string;
  /** The tool's name inside the agent. */
  piName: string;
  contractVersion: string;
  /** The live session that was asked, if there is one. */
  sessionId?: string;
  observedRevision?: number;
  observedAt?: string;
  state: 'available' | 'unavailable' | 'unverified';
  reason: ToolDiagnosticReason;
}

export type ToolDiagnosticReason =
  | 'no_session'
  | 'not_selected'
  | 'no_live_observation'
  | 'host_contract_incompatible'
  | 'host_contract_drift'
  | 'missing_tool'
  | 'source_unverified'
  | 'name_conflict'
  | 'schema_drift'
  | 'inactive'
  | 'observed_and_executed'
  | 'host_not_verified'
  | 'pi_not_verified'
  | 'missing_contract'
  | 'invalid_contract';

export interface SessionOptions {
  schemaVersion: 1;
  /** One entry for each version. */
  modules: SessionOptionModule[];
}

export interface SessionOptionModule {
  id: string;
  name: string;
  version: string;
  type: ModuleType;
  presentation?: ModulePresentation;
  origin: ModuleOrigin;
  /** Whether the module and everything that it depends on can run here. */
  compatible: boolean;
  enabledForNewSessions: boolean;
  selectedByDefault: boolean;
  dependencies: string[];
  assets: SessionOptionAsset[];
}

export interface SessionOptionAsset {
  id: string;
  kind: ModuleAsset['kind'];
  configured: boolean;
  /** "unverified" if the module declares no checksums. */
  integrity: 'verified' | 'unverified' | 'missing';
}

/** The content of a module archive, before any of it is installed. */
export interface ModuleArchiveInspection {
  importId: string;
  sourceName: string;
  compressedBytes: number;
  uncompressedBytes: number;
  modules: ModuleArchiveCandidate[];
}

export interface ModuleArchiveCandidate {
  id: string;
  name: string;
  version: string;
  type: ModuleType;
  presentation?: ModulePresentation;
  dependencies: string[];
  skills: number;
  extensions: number;
  assets: number;
  nativeRuntimes: number;
  uncompressedBytes: number;
  status: 'ready' | 'installed' | 'conflict' | 'invalid';
  /** The reason why it isn't ready. */
  message?: string;
}
