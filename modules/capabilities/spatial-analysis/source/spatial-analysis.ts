import type { ActivateExtension } from '../../../../contracts/extension.ts';
import { registerHostTool } from '../../../shared/host-tool.ts';
import { whatToCite } from '../../../shared/what-to-cite.ts';

const SERVICE = {
  environmentPrefix: 'BRELK_SPATIAL',
  errorKind: 'brelk-spatial-analysis-error',
  unknownCode: 'spatial_result_unknown',
  cancelledCode: 'spatial_cancelled',
};

const activate: ActivateExtension = (host) => {
  registerHostTool(host, SERVICE, {
    contractFile: 'tool-contract.json',
    route: 'spatial/analyze',
    /** Reserves the operation first, so that its id is known if the connection breaks during the long call. */
    async prepare({ input }, send) {
      const reserved = await send('spatial/prepare', input);
      return reserved.ok ? { ok: true, body: { operationId: reserved.body.operationId } } : reserved;
    },
    text: (answer) => ({ ...answer, citations: whatToCite(answer.citations) }),
    isRecorded: true,
  });
  registerHostTool(host, SERVICE, { contractFile: 'execution-contract.json', route: 'spatial/execution' });
};

export default activate;
