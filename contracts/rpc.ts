/**
 * A command sent to `/api/rpc` and its answer. The host checks these members, and passes all others to the command's
 * handler as they are.
 */

export interface RpcCommand {
  type: string;
  id?: string;
  /** Identifies the command if it is sent again. Commands that must not happen twice run only once for each id. */
  clientCommandId?: string;
  /** The live session that the command is for. This is the session's `id`, not that of its conversation. */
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

/** Whether the agent received a command. It is "unknown" if no answer arrived. */
export type RpcDelivery = 'accepted' | 'rejected' | 'unknown';

/** The answer has status 200 even if the command failed. */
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
