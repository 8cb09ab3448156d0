import { randomUUID } from 'node:crypto';
import type { ActivateExtension, ExtensionUi, ToolOutput } from '../../../../contracts/extension.ts';
import { readContract, registerTool } from '../../../shared/tool-contract.ts';

/** Separates the label of an option from its description in a dialog. */
const SEPARATOR = ' — ';

interface Option {
  label: string;
  description?: string;
}

interface Question {
  question: string;
  title?: string;
  options?: Option[];
  placeholder?: string;
  multiline?: boolean;
  timeoutSeconds?: number;
}

const activate: ActivateExtension = (host) => {
  const contract = readContract(host, 'tool-contract.json');
  registerTool(host, contract, async ({ input }) => {
    const answer = await ask(host.ui, input as unknown as Question);
    const status = answer === null ? 'cancelled' : 'answered';
    const details = { kind: contract.output.detailsKind, interactionId: randomUUID(), status };
    return answer === null
      ? result('The user gave no answer.', details)
      : result(`The user answered: ${answer}`, { ...details, answer });
  });
};

async function ask(ui: ExtensionUi, question: Question): Promise<string | null> {
  const { title = '', question: message, options = [], placeholder, multiline, timeoutSeconds } = question;
  const request = { title, message, ...(timeoutSeconds !== undefined && { timeout: timeoutSeconds * 1_000 }) };
  if (options.length > 0) {
    const labels = new Map(options.map(({ label, description }) => [joined(label, description), label]));
    const chosen = await ui.select({ ...request, options: [...labels.keys()] });
    return chosen === null ? null : (labels.get(chosen) ?? chosen);
  }
  return multiline ? ui.editor(request) : ui.input({ ...request, ...(placeholder !== undefined && { placeholder }) });
}

function joined(label: string, description?: string): string {
  return description ? `${label}${SEPARATOR}${description}` : label;
}

function result(text: string, details: object): ToolOutput {
  return { content: [{ type: 'text', text }], details };
}

export default activate;
