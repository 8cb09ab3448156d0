import type { ActivateExtension } from '../../../../contracts/extension.ts';
import { registerHostTool } from '../../../shared/host-tool.ts';

const SERVICE = {
  environmentPrefix: 'BRELK_URBAN_RAIL_VITALITY',
  errorKind: 'brelk-urban-rail-vitality-error',
  unknownCode: 'urban_result_unknown',
  cancelledCode: 'urban_cancelled',
};

const activate: ActivateExtension = (host) => {
  const offer = (contractFile: string, route: string) =>
    registerHostTool(host, SERVICE, { contractFile, route: `urban-rail-vitality/${route}` });
  offer('tool-contract.json', 'datasets');
  offer('run-contract.json', 'prepare');
  offer('query-contract.json', 'query');
};

export default activate;
