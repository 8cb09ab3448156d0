import { PI_WEB_BRIDGE_ENTRY, type PiWebBridgeTool } from '../../../../contracts/bridge.ts';
import { asRecord } from '../../../../contracts/common.ts';
import type { ActivateExtension, HistoryEntry, ToolState } from '../../../../contracts/extension.ts';
import { MODEL_SYNC_STATUS, type ModelSyncReceipt, RELOAD_MODELS_COMMAND } from '../../../../contracts/model.ts';
import { BRIDGE_ENVELOPE_SCHEMA_VERSION } from '../../../../contracts/version.ts';

/**
 * Tells the host and the workbench through the history what the agent really has: its tools, its model and its thinking
 * level. Also lets the host update the models of a running agent.
 */
const activate: ActivateExtension = (host) => {
  /** Continues from what earlier processes of this conversation have written. */
  let revision: number | undefined;
  let published = '';
  let isWaiting = false;

  const publish = () => {
    isWaiting = false;
    const state = { model: host.model(), thinkingLevel: host.thinkingLevel(), tools: host.tools().map(describe) };
    const text = JSON.stringify(state);
    if (text === published) return;
    published = text;
    revision = (revision ?? host.branch().reduce((highest, entry) => Math.max(highest, revisionOf(entry)), 0)) + 1;
    host.appendCustom(PI_WEB_BRIDGE_ENTRY, { schemaVersion: BRIDGE_ENVELOPE_SCHEMA_VERSION, revision, ...state });
  };
  // This happens immediately, because the host reads the history with the first answer and must find the row of this
  // start in it.
  host.onStart(publish);
  host.onChange(() => {
    // Several simultaneous changes, for example when tools are switched on, become one row, because each row contains
    // every tool.
    if (!isWaiting) setImmediate(publish);
    isWaiting = true;
  });

  host.registerCommand(RELOAD_MODELS_COMMAND, {
    description: 'Reads the models again after their settings have changed',
    async run(token) {
      const receipt: ModelSyncReceipt = { token };
      try {
        await host.reloadModels();
      } catch (error) {
        receipt.error = error instanceof Error ? error.message : String(error);
      }
      host.ui.setStatus(MODEL_SYNC_STATUS, JSON.stringify(receipt));
    },
  });
};

function describe({ sourcePath, ...tool }: ToolState): PiWebBridgeTool {
  return { ...tool, sourceInfo: { path: sourcePath } };
}

function revisionOf({ customType, data }: HistoryEntry): number {
  const revision = customType === PI_WEB_BRIDGE_ENTRY ? asRecord(data)?.revision : undefined;
  return typeof revision === 'number' ? revision : 0;
}

export default activate;
