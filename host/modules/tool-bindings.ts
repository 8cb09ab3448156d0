import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseToolInterfaceContract, type ToolInterfaceContract } from '../../contracts/tool-interface.ts';
import { Failure } from '../../node/failure.ts';

/** Which tools the built-in modules offer to the agent, and where the contract of each one lies. */

export interface CoreToolBinding {
  toolId: string;
  /** The tool's name for the model. */
  piName: string;
  /** The contract file at the package's root. */
  file: string;
  /** "host" when the extension calls the host for the work, "pi-local" when it does the work itself. */
  execution: 'host' | 'pi-local';
}

/** By module id. The first tool of a module is its primary one. */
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

/** The package of a module with core tools, below the application's `modules`. */
export function coreModulePath(moduleId: string): string {
  if (!CORE_TOOL_BINDINGS.has(moduleId)) throw new Failure(`No core tools for ${moduleId}`);
  const group = OFFICIAL_MODULES.includes(moduleId) ? 'official' : 'capabilities';
  return `${group}/${moduleId.slice(ID_PREFIX.length)}`;
}

/** The contract that a package has for one tool, its primary one unless another is named; nothing when it has none. */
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

/** One contract, or nothing, for every core tool of the module; fails when any of them is invalid. */
export function readModuleToolContracts(packageRoot: string, moduleId: string): (ToolInterfaceContract | undefined)[] {
  const bindings = CORE_TOOL_BINDINGS.get(moduleId) ?? [];
  return bindings.map(({ toolId }) => readToolContract(packageRoot, moduleId, toolId));
}

/** The contract files that the package has, checked. */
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
