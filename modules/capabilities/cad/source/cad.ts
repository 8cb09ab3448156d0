import { asRecord, type JsonRecord } from '../../../../contracts/common.ts';
import type { ActivateExtension } from '../../../../contracts/extension.ts';
import { registerHostTool } from '../../../shared/host-tool.ts';

const SERVICE = {
  environmentPrefix: 'BRELK_CAD',
  errorKind: 'brelk-cad-error',
  unknownCode: 'cad_result_unknown',
  cancelledCode: 'cad_cancelled',
  advice: {
    'cad.revision_mismatch':
      'Ask cad_inspect for the current revision and its SHA-256, see whether your change still fits, then draw again.',
  },
};

const activate: ActivateExtension = (host) => {
  registerHostTool(host, SERVICE, {
    contractFile: 'tool-contract.json',
    route: 'cad/draw',
    // The canvas expects its presentation at the top level of the details.
    details: ({ result }) => ({ canvas: asRecord(result)?.canvas }),
    text: withoutPresentation,
    isRecorded: true,
  });
  registerHostTool(host, SERVICE, { contractFile: 'inspect-contract.json', route: 'cad/inspect' });
  registerHostTool(host, SERVICE, { contractFile: 'verify-contract.json', route: 'cad/verify' });
  registerHostTool(host, SERVICE, {
    contractFile: 'execution-contract.json',
    route: 'cad/execution',
    text: withoutPresentation,
  });
};

/** The model needs only the name of the view on the canvas, because the rest repeats the result. */
function withoutPresentation(answer: JsonRecord): JsonRecord {
  const { canvas, ...result } = asRecord(answer.result) ?? {};
  if (!canvas) return answer;
  return { ...answer, result: { ...result, viewId: asRecord(canvas)?.viewId } };
}

export default activate;
