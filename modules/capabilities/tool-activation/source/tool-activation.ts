import { asRecord } from '../../../../contracts/common.ts';
import type { ActivateExtension, HistoryEntry, ToolState } from '../../../../contracts/extension.ts';
import { readContract, registerTool } from '../../../shared/tool-contract.ts';
import { findModules, readSessionModules, type SessionModule } from './session-modules.ts';

/**
 * The tools of these modules are on from the start. Each additional tool costs some of the model's attention, so the
 * others wait until they are needed.
 */
const ALWAYS_ON = ['web-bridge', 'tool-activation', 'interaction', 'citation', 'canvas'].map(
  (name) => `com.orbanquel.${name}`,
);
/** If a model's window has fewer tokens than this, all of those tools would leave it no room for its work. */
const SMALL_WINDOW = 16_000;
const ALWAYS_ON_IN_SMALL_WINDOW = ALWAYS_ON.slice(0, 2);

/** Keeps the tools of the conversation's other modules off until the agent asks for them. */
const activate: ActivateExtension = (host) => {
  const contract = readContract(host, 'tool-contract.json');
  const modules = readSessionModules(process.env.ORBANQUEL_SESSION_MODULES_JSON);
  const enabled = new Set<string>();

  const toolsOf = ({ extensions }: SessionModule) =>
    host.tools().filter(({ sourcePath }) => extensions.includes(sourcePath));
  const applyActivation = () => {
    const isSmall = (host.model()?.contextWindow ?? SMALL_WINDOW) < SMALL_WINDOW;
    const alwaysOn = isSmall ? ALWAYS_ON_IN_SMALL_WINDOW : ALWAYS_ON;
    const off = modules.filter(({ id }) => !alwaysOn.includes(id) && !enabled.has(id)).flatMap(toolsOf);
    const names = new Set(off.map(({ name }) => name));
    host.setActiveTools(
      host
        .tools()
        .map(({ name }) => name)
        .filter((name) => !names.has(name)),
    );
  };
  const summary = (module: SessionModule) => ({
    moduleId: module.id,
    name: module.name,
    description: module.description,
    tools: toolsOf(module).map(({ name, active }) => (active ? name : `${name} (off)`)),
    skills: module.skills,
  });

  const actions: Record<string, (input: { query?: string; moduleId?: string }) => object> = {
    discover({ query = '' }) {
      const useful = modules.filter((module) => module.skills.length > 0 || toolsOf(module).length > 0);
      const found = findModules(useful, query);
      // If nothing was found, the right module may use another word for it.
      return { modules: (found.length > 0 ? found : useful).map(summary) };
    },
    inspect({ moduleId }) {
      const module = moduleOf(modules, moduleId);
      return { ...summary(module), tools: toolsOf(module).map(describe) };
    },
    enable({ moduleId }) {
      const module = moduleOf(modules, moduleId);
      enabled.add(module.id);
      applyActivation();
      return { ...summary(module), tools: toolsOf(module).map(describe) };
    },
    status: () => ({ activeTools: host.tools().flatMap(({ name, active }) => (active ? name : [])) }),
  };

  registerTool(host, contract, ({ input }) => {
    const action = String(input.action);
    const answer = actions[action]?.(input) ?? {};
    return {
      content: [{ type: 'text', text: JSON.stringify(answer) }],
      details: { kind: contract.output.detailsKind, action, ...answer },
    };
  });

  host.onStart(() => {
    for (const id of host.branch().flatMap(enabledIn)) enabled.add(id);
    applyActivation();
  });
  host.onChange((what) => {
    if (what === 'model') applyActivation();
  });

  /** Returns the modules that an earlier process of this conversation had switched on. */
  function enabledIn({ message }: HistoryEntry): string[] {
    const { role, toolName, isError, details } = asRecord(message) ?? {};
    if (role !== 'toolResult' || toolName !== contract.piName || isError === true) return [];
    const { action, moduleId } = asRecord(details) ?? {};
    return action === 'enable' && typeof moduleId === 'string' ? [moduleId] : [];
  }
};

function moduleOf(modules: readonly SessionModule[], id = ''): SessionModule {
  const module = modules.find((candidate) => candidate.id === id);
  if (module) return module;
  throw new Error(`No module "${id}" in this task. There are: ${modules.map((candidate) => candidate.id).join(', ')}`);
}

function describe({ name, description, active }: ToolState) {
  return { name, description, active };
}

export default activate;
