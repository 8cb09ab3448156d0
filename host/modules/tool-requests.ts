import { join } from 'node:path';
import type { Ajv, ErrorObject, ValidateFunction } from 'ajv';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ToolInterfaceContract } from '../../contracts/tool-interface.ts';
import { Failure, type FailureDetails } from '../../node/failure.ts';
import { toolInput } from '../sessions/tool-route.ts';
import { coreModulePath, readToolContract } from './tool-bindings.ts';

/**
 * The last check of what an agent's extension sends, before a service does any work. It always uses the contract that
 * ships with the application, whatever the conversation's own package declares.
 */

const VERSION = /^(\d+)\.\d+\.\d+$/;
const LONGEST_CALL_ID = 200;

/** The forms of operation ids that a call may contain, by module, and by tool if the id is part of the input. */
const OPERATION_IDS = new Map([
  ['com.orbanquel.spatial-analysis', /^spatial_[0-9a-f]{32}$/],
  ['com.orbanquel.cad:cad.execution', /^cad_[0-9a-f]{32}$/],
]);
const EXECUTION_TOOLS = ['spatial.execution', 'cad.execution'];

export class ToolRequests {
  private readonly appRoot: string;
  private readonly contracts = new Map<string, ToolInterfaceContract>();
  private readonly validators = new Map<ToolInterfaceContract, ValidateFunction>();
  private ajv: Promise<Ajv> | undefined;

  constructor(appRoot: string) {
    this.appRoot = appRoot;
  }

  /** Returns the application's own contract for a tool, by default for the module's primary one. */
  approvedHostToolContract(moduleId: string, toolId?: string): ToolInterfaceContract {
    const key = `${moduleId}:${toolId || 'primary'}`;
    const known = this.contracts.get(key);
    if (known) return known;
    const contract = readToolContract(join(this.appRoot, 'modules', coreModulePath(moduleId)), moduleId, toolId);
    if (!contract) throw new Failure('No approved Host Tool Contract');
    this.contracts.set(key, contract);
    return contract;
  }

  /** Returns the tool's own input, without the members that identify the session and the call. */
  readonly validateToolRequest = async (moduleId: string, body: unknown, toolId?: string): Promise<JsonRecord> => {
    const contract = this.approvedHostToolContract(moduleId, toolId);
    const call = asRecord(body) ?? {};
    const { toolCallId, contractVersion } = call;
    const { operationId, ...input } = toolInput(call);
    const isGiven = (name: string) => Object.hasOwn(call, name);
    if (isGiven('operationId') && EXECUTION_TOOLS.includes(toolId ?? '')) input.operationId = operationId;

    if (isGiven('toolCallId') && !isCallId(toolCallId)) throw invalidInput('Invalid toolCallId');
    const operationForm = OPERATION_IDS.get(`${moduleId}:${toolId}`) ?? OPERATION_IDS.get(moduleId);
    if (isGiven('operationId') && !(typeof operationId === 'string' && operationForm?.test(operationId))) {
      throw invalidInput('Invalid operationId');
    }
    if (isGiven('contractVersion') && majorVersion(contractVersion) !== majorVersion(contract.contractVersion)) {
      const message = 'Tool Contract version is incompatible with this Host. Reopen the task with a compatible Module.';
      throw invalidInput(message, { code: 'tool_contract_incompatible', status: 409 });
    }
    const error = await this.firstError(contract, input);
    if (error) {
      const { message = 'invalid parameters', instancePath: field } = error;
      throw invalidInput(`Input does not match ${contract.toolId}@${contract.contractVersion}: ${message}`, { field });
    }
    return input;
  };

  private async firstError(contract: ToolInterfaceContract, input: JsonRecord): Promise<ErrorObject | undefined> {
    let validate = this.validators.get(contract);
    if (!validate) {
      validate = (await this.compiler()).compile(contract.input);
      this.validators.set(contract, validate);
    }
    return validate(input) ? undefined : validate.errors?.[0];
  }

  private compiler(): Promise<Ajv> {
    // The library is loaded for the first call, because many conversations never make one. The application's own
    // contracts are known to be valid, and checking them would take longer than everything else.
    this.ajv ??= import('ajv').then(({ Ajv }) => new Ajv({ strict: false, validateSchema: false }));
    return this.ajv;
  }
}

function isCallId(value: unknown): boolean {
  return typeof value === 'string' && value !== '' && value.length <= LONGEST_CALL_ID;
}

export function majorVersion(version: unknown): string | undefined {
  return typeof version === 'string' ? VERSION.exec(version)?.[1] : undefined;
}

function invalidInput(message: string, details: FailureDetails = {}): Failure {
  return new Failure(message, {
    code: 'tool_input_invalid',
    status: 400,
    phase: 'validation',
    commit: 'not_started',
    ...details,
  });
}
