import { asRecord, type JsonRecord } from '../../../../contracts/common.ts';
import type { ActivateExtension } from '../../../../contracts/extension.ts';
import { registerHostTool } from '../../../shared/host-tool.ts';
import { whatToCite } from '../../../shared/what-to-cite.ts';

const SERVICE = {
  environmentPrefix: 'BRELK_URBAN_RAIL_VITALITY',
  errorKind: 'brelk-urban-rail-vitality-error',
  unknownCode: 'urban_result_unknown',
  cancelledCode: 'urban_cancelled',
};

const activate: ActivateExtension = (host) => {
  registerHostTool(host, SERVICE, { contractFile: 'tool-contract.json', route: 'urban-rail-vitality/datasets' });
  registerHostTool(host, SERVICE, { contractFile: 'run-contract.json', route: 'urban-rail-vitality/prepare' });
  registerHostTool(host, SERVICE, {
    contractFile: 'query-contract.json',
    route: 'urban-rail-vitality/query',
    details: withoutMap,
    text: (answer) => ({ ...withoutMap(answer), citations: whatToCite(answer.citations) }),
  });
};

/** The map lies in the results folder as a file; in a tool result it would push everything else out of the model's sight. */
function withoutMap(answer: JsonRecord): JsonRecord {
  const { mapLayers: _, ...run } = asRecord(answer.run) ?? {};
  return { ...answer, run };
}

export default activate;
