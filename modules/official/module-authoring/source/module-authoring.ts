import type { ActivateExtension } from '../../../../contracts/extension.ts';
import { registerHostTool } from '../../../shared/host-tool.ts';

const SERVICE = {
  environmentPrefix: 'BRELK_MODULE',
  errorKind: 'brelk-module-package-error',
  unknownCode: 'module_install_unknown',
  cancelledCode: 'module_install_unknown',
};

const activate: ActivateExtension = (host) => {
  registerHostTool(host, SERVICE, { contractFile: 'tool-contract.json', route: 'modules/package' });
};

export default activate;
