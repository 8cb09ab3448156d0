import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ModelLibrary, ModelRuntime } from '../../contracts/model-library.ts';
import { Failure } from '../../node/failure.ts';
import { readJsonObject } from '../../node/json-storage.ts';
import { sha256 } from '../../node/sha256.ts';

export interface PiModelRuntimeOptions {
  agentDirectory: string;
  /** The path of the agent runtime's model library, which is loaded when first used. */
  libraryFile: string;
  /** Can change the library's models before anybody asks for them. */
  configureModels?(runtime: ModelRuntime): void | Promise<void>;
}

/**
 * The host's only access to the model library. Uses run one after another, and each sees the present content of
 * `auth.json` and `models.json`, whoever changed them. A damaged file is refused before the library sees it.
 */
export class PiModelRuntime {
  private readonly options: PiModelRuntimeOptions;
  private instance: ModelRuntime | undefined;
  private signature: string | undefined;
  private tail: Promise<unknown> = Promise.resolve();

  constructor(options: PiModelRuntimeOptions) {
    this.options = options;
  }

  use<Result>(action: (runtime: ModelRuntime) => Result | Promise<Result>): Promise<Result> {
    const use = this.tail.then(async () => action(await this.current()));
    this.tail = use.catch(() => {});
    return use;
  }

  private async current(): Promise<ModelRuntime> {
    const { agentDirectory } = this.options;
    const authPath = join(agentDirectory, 'auth.json');
    const modelsPath = join(agentDirectory, 'models.json');
    const configuration = JSON.stringify([readJsonObject(authPath), readJsonObject(modelsPath)]);
    const signature = sha256(configuration);

    if (!this.instance) this.instance = await this.create(authPath, modelsPath);
    else if (signature !== this.signature) await this.instance.reloadConfig();
    // Without a recorded signature, the next use reads the files again.
    this.signature = undefined;
    const error = this.instance.getError();
    if (error) throw new Failure(error);
    this.signature = signature;
    return this.instance;
  }

  private async create(authPath: string, modelsPath: string): Promise<ModelRuntime> {
    const { libraryFile, configureModels } = this.options;
    const library: ModelLibrary = await import(pathToFileURL(libraryFile).href);
    const runtime = await library.ModelRuntime.create({ authPath, modelsPath, allowModelNetwork: false });
    await configureModels?.(runtime);
    return runtime;
  }
}
