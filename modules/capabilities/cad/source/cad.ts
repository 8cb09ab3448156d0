import { asRecord } from '../../../../contracts/common.ts';
import type { ActivateExtension } from '../../../../contracts/extension.ts';
import { registerHostTool } from '../../../shared/host-tool.ts';

const SERVICE = {
  environmentPrefix: 'BRELK_CAD',
  errorKind: 'brelk-cad-error',
  unknownCode: 'cad_result_unknown',
  cancelledCode: 'cad_cancelled',
};

const activate: ActivateExtension = (host) => {
  registerHostTool(host, SERVICE, {
    contractFile: 'tool-contract.json',
    route: 'cad/draw',
    // The canvas looks for its presentation at the top of the details.
    details: ({ result }) => ({ canvas: asRecord(result)?.canvas }),
  });
  registerHostTool(host, SERVICE, { contractFile: 'inspect-contract.json', route: 'cad/inspect' });
  registerHostTool(host, SERVICE, { contractFile: 'verify-contract.json', route: 'cad/verify' });
  registerHostTool(host, SERVICE, { contractFile: 'execution-contract.json', route: 'cad/execution' });
};

export default activate;
