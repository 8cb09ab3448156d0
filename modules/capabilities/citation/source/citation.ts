import type { ActivateExtension } from '../../../../contracts/extension.ts';
import { registerHostTool } from '../../../shared/host-tool.ts';
import { whatToCite } from '../../../shared/what-to-cite.ts';

const SERVICE = {
  environmentPrefix: 'BRELK_CITATION',
  errorKind: 'brelk-citation-error',
  unknownCode: 'citation_result_unknown',
  cancelledCode: 'citation_cancelled',
};

const activate: ActivateExtension = (host) => {
  registerHostTool(host, SERVICE, {
    contractFile: 'tool-contract.json',
    route: 'citations/resolve',
    text: ({ citations }) => whatToCite(citations),
  });
};

export default activate;
