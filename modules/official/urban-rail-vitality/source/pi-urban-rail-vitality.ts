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

/** The model finds these in the other members, or in the result files if it ever needs them. */
const ONLY_RECORDED = [
  'mapLayers',
  'qualitySummary',
  'inputDatasetHashes',
  'codeVersion',
  'pythonEnvironment',
  'resultFingerprint',
];

const activate: ActivateExtension = (host) => {
  registerHostTool(host, SERVICE, { contractFile: 'tool-contract.json', route: 'urban-rail-vitality/datasets' });
  registerHostTool(host, SERVICE, { contractFile: 'run-contract.json', route: 'urban-rail-vitality/prepare' });
  registerHostTool(host, SERVICE, {
    contractFile: 'query-contract.json',
    route: 'urban-rail-vitality/query',
    details: withoutMap,
    text: (answer) => ({ ...answer, run: whatToTell(answer), citations: whatToCite(answer.citations) }),
  });
};

/**
 * The map is a file in the results folder. In a tool result, it would push everything else out of the model's context.
 */
function withoutMap(answer: JsonRecord): JsonRecord {
  const { mapLayers: _, ...run } = asRecord(answer.run) ?? {};
  return { ...answer, run };
}

function whatToTell({ run }: JsonRecord): JsonRecord {
  const members = Object.entries(asRecord(run) ?? {}).filter(([name]) => !ONLY_RECORDED.includes(name));
  const pathOf = (artifact: unknown) => asRecord(artifact)?.relativePath;
  return Object.fromEntries(
    members.map(([name, value]) => [
      name,
      name === 'resultArtifacts' && Array.isArray(value) ? value.map(pathOf) : value,
    ]),
  );
}

export default activate;
