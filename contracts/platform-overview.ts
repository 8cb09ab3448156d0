import type { ModuleAsset, ModulePresentation, ModuleType } from './module.ts';

/** What the host tells of its modules: the overview of all, and those that a new conversation may choose from. */

export interface PlatformOverview {
  /** Absolute paths; empty texts where the host named none. */
  storage: Record<'root' | 'scenario' | 'models' | 'settings' | 'modules' | 'logs', string>;
  modules: OverviewModule[];
  /** Without a module id: of a file that names none, or of the plan behind the overview. */
  errors: { moduleId?: string; message: string }[];
}

export interface OverviewModule {
  id: string;
  name: string;
  version: string;
  type: ModuleType;
  presentation?: ModulePresentation;
  origin: ModuleOrigin;
  /** Exactly the installed ones. */
  removable: boolean;
  enabled: boolean;
  dependencies: string[];
  /** Of these three, how many the manifest names. */
  extensions: number;
  skills: number;
  nativeRuntimes: number;
  skillFiles: SkillFilePreview[];
  assets: ModuleAssetStatus[];
  /** Only of modules with core tools. */
  toolDiagnostics?: ToolDiagnostic[];
}

export type ModuleOrigin = 'builtin' | 'installed' | 'external';

/** With its content, or with the reason why there is none. */
export interface SkillFilePreview {
  /** Relative to the module's package. */
  entryPath: string;
  name: string;
  description?: string;
  content?: string;
  /** The file goes on where the content ends. */
  truncated?: boolean;
  error?: string;
}

export interface ModuleAssetStatus {
  id: string;
  kind: ModuleAsset['kind'];
  configured: boolean;
  /** The plan in force holds it. */
  active: boolean;
  /** Why it can't be resolved. */
  error?: string;
}

/** Whether the running agent offers a core tool as its module promises. */
export interface ToolDiagnostic {
  moduleId: string;
  toolId: string;
  /** The tool's name inside the agent. */
  piName: string;
  contractVersion: string;
  /** The live session that was asked, if one runs. */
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
  /** An entry a version. */
  modules: SessionOptionModule[];
}

export interface SessionOptionModule {
  id: string;
  name: string;
  version: string;
  type: ModuleType;
  presentation?: ModulePresentation;
  origin: ModuleOrigin;
  /** Runs here, and so does everything that it depends on. */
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
  /** "unverified" where the module declares no checksums. */
  integrity: 'verified' | 'unverified' | 'missing';
}

/** What a module archive holds, before anything of it is installed. */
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
  /** Why it isn't ready. */
  message?: string;
}
