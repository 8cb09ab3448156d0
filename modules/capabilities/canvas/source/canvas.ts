import { asRecord } from '../../../../contracts/common.ts';
import type { ActivateExtension } from '../../../../contracts/extension.ts';
import { registerHostTool } from '../../../shared/host-tool.ts';

const SERVICE = {
  environmentPrefix: 'BRELK_CANVAS',
  errorKind: 'brelk-canvas-error',
  unknownCode: 'canvas_result_unknown',
  cancelledCode: 'canvas_cancelled',
};

const activate: ActivateExtension = (host) => {
  registerHostTool(host, SERVICE, {
    contractFile: 'tool-contract.json',
    route: 'canvas/present',
    text({ canvas, notice }) {
      const { viewId, revision, operation, title } = asRecord(canvas) ?? {};
      return { viewId, revision, operation, title, notice };
    },
  });
  registerHostTool(host, SERVICE, { contractFile: 'inspect-contract.json', route: 'canvas/inspect' });
};

export default activate;
