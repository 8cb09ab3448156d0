import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseToolInterfaceContract, type ToolInterfaceContract } from '../../contracts/tool-interface.ts';
import { Failure } from '../../node/failure.ts';

/** The tools that the built-in modules offer to the agent, and where their contracts are. */

export interface CoreToolBinding {
  toolId: string;
  /** The name under which the model knows the tool. */
  piName: string;
  /** The contract file in the package's root folder. */
  file: string;
  /** "host" if the extension calls the host to do the work, and "pi-local" if it does the work itself. */
  execution: 'host' | 'pi-local';
}

/** The tools by module id. The first tool of a module is its primary one. */
export const CORE_TOOL_BINDINGS: ReadonlyMap<string, readonly CoreToolBinding[]> = new Map([
  ['com.orbanquel.tool-activation', [piTool('capabilities.manage', 'manage_capabilities')]],
  ['com.orbanquel.module-authoring', [hostTool('module.package', 'brelk_module_package')]],
  [
    'com.orbanquel.cad',
    [
      hostTool('cad.draw', 'cad_draw'),
      hostTool('cad.inspect', 'cad_inspect', 'inspect-contract.json'),
      hostTool('cad.verify', 'cad_verify', 'verify-contract.json'),
      hostTool('cad.execution', 'cad_execution', 'execution-contract.json'),
    ],
  ],
  [
    'com.orbanquel.spatial-analysis',
    [
      hostTool('spatial.analyze', 'brelk_spatial_analyze'),
      hostTool('spatial.execution', 'brelk_spatial_execution', 'execution-contract.json'),
    ],
  ],
  ['com.orbanquel.citation', [hostTool('citation.resolve', 'brelk_resolve_citation')]],
  [
    'com.orbanquel.canvas',
    [
      hostTool('canvas.present', 'canvas_present'),
      hostTool('canvas.inspect', 'canvas_inspect_context', 'inspect-contract.json'),
    ],
  ],
  [
    'com.orbanquel.geo',
    [
      piTool('geo.present', 'present_visualization'),
      piTool('geo.publish', 'publish_geodata', 'publish-contract.json'),
      hostTool('geo.inspect', 'inspect_map_context', 'inspect-contract.json'),
      hostTool('geo.request', 'request_geo_input', 'request-contract.json'),
      hostTool('geo.screenshot', 'capture_geo_screenshot', 'screenshot-contract.json'),
    ],
  ],
  ['com.orbanquel.interaction', [piTool('interaction.ask', 'brelk_ask_user')]],
  [
    'com.orbanquel.urban-rail-vitality',
    [
      hostTool('urban.list-datasets', 'urban_list_datasets'),
      hostTool('urban.run-analysis', 'urban_run_vitality_analysis', 'run-contract.json'),
      hostTool('urban.query-run', 'urban_query_analysis_run', 'query-contract.json'),
    ],
  ],
]);

const ID_PREFIX = 'com.orbanquel.';
const OFFICIAL_MODULES = ['com.orbanquel.module-authoring', 'com.orbanquel.urban-rail-vitality'];

/** Returns the path of a package with core tools, relative to the application's `modules` folder. */
export function coreModulePath(moduleId: string): string {
  if (!CORE_TOOL_BINDINGS.has(moduleId)) throw new Failure(`No core tools for ${moduleId}`);
  const group = OFFICIAL_MODULES.includes(moduleId) ? 'official' : 'capabilities';
  return `${group}/${moduleId.slice(ID_PREFIX.length)}`;
}

/** Returns a package's contract for one tool, by default for its primary one. Returns nothing if there is none. */
export function readToolContract(
  packageRoot: string,
  moduleId: string,
  toolId?: string,
): ToolInterfaceContract | undefined {
  const bindings = CORE_TOOL_BINDINGS.get(moduleId) ?? [];
  const binding = toolId ? bindings.find((candidate) => candidate.toolId === toolId) : bindings[0];
  const file = binding && join(packageRoot, binding.file);
  if (!file || !existsSync(file)) return undefined;
  const contract = parseToolInterfaceContract(JSON.parse(readFileSync(file, 'utf8')));
  const isOwn =
    contract?.moduleId === moduleId && contract.toolId === binding.toolId && contract.piName === binding.piName;
  if (!isOwn) throw new Failure(`Invalid Tool Contract in Module ${moduleId}`);
  return contract;
}

/**
 * Returns an entry for every core tool of the module, which is undefined if the tool has no contract. Throws if any
 * contract is invalid.
 */
export function readModuleToolContracts(packageRoot: string, moduleId: string): (ToolInterfaceContract | undefined)[] {
  const bindings = CORE_TOOL_BINDINGS.get(moduleId) ?? [];
  return bindings.map(({ toolId }) => readToolContract(packageRoot, moduleId, toolId));
}

/** Returns the paths of the package's contract files after checking them. */
export function toolContractFiles(packageRoot: string, moduleId: string): string[] {
  readModuleToolContracts(packageRoot, moduleId);
  const bindings = CORE_TOOL_BINDINGS.get(moduleId) ?? [];
  return bindings.map(({ file }) => join(packageRoot, file)).filter((file) => existsSync(file));
}

function hostTool(toolId: string, piName: string, file = 'tool-contract.json'): CoreToolBinding {
  return { toolId, piName, file, execution: 'host' };
}

function piTool(toolId: string, piName: string, file?: string): CoreToolBinding {
  return { ...hostTool(toolId, piName, file), execution: 'pi-local' };
}
