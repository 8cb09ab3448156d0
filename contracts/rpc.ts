/** One command to `/api/rpc` and its answer. The host checks these members; others reach the command's handler as sent. */

export interface RpcCommand {
  type: string;
  id?: string;
  /** Names the command across repetitions: the commands that must happen at most once run once per id. */
  clientCommandId?: string;
  /** The live session that the command is for: its `id`, not that of its conversation. */
  sessionId?: string;
  model?: string;
  provider?: string;
  modelId?: string;
  api?: string;
  baseUrl?: string;
  apiKey?: string;
  level?: string;
  name?: string;
  sourcePath?: string;
  importId?: string;
  kind?: string;
  moduleId?: string;
  message?: string;
  enabled?: boolean;
  reasoning?: boolean;
  attachmentIds?: string[];
  geoContextIds?: string[];
  canvasContextIds?: string[];
  [member: string]: unknown;
}

/** Whether the agent received a command; "unknown" when its answer never came. */
export type RpcDelivery = 'accepted' | 'rejected' | 'unknown';

/** Answered with status 200, also for a failure. */
export interface RpcResponse {
  type?: 'response';
  command?: string;
  success: boolean;
  id?: string;
  data?: unknown;
  error?: string;
  code?: string;
  delivery?: RpcDelivery;
  clientCommandId?: string;
  acceptedAt?: string;
}
