import { existsSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import type { ModuleAsset, ModuleManifest } from '../contracts/module.ts';
import { verifyChecksumFile } from '../node/asset-integrity.ts';
import { isWithin } from '../node/path.ts';

/**
 * Provides the enabled modules' data assets as verified directories. Nothing is cached: every request checks the files
 * again, while other work goes on.
 */

/** The part of a registered module that the resolver reads. */
export interface AssetModule {
  manifest: Pick<ModuleManifest, 'id' | 'version' | 'contributes'>;
  packageRoot: string;
  origin: 'builtin' | 'installed' | 'external';
}

export interface AssetRegistry {
  enabled(): Iterable<AssetModule>;
}

export interface ResolvedAsset extends ModuleAsset {
  moduleId: string;
  moduleVersion: string;
  moduleOrigin: AssetModule['origin'];
  resolvedPath: string;
  /** The checksum file. If the user replaced the declared directory, this is the one in the replacement. */
  integrityPath?: string;
}

export class AssetResolver {
  /** Why declarations were left out. If two have the same id, the first one counts. */
  errors: string[] = [];
  private readonly index = new Map<string, { declaration: ModuleAsset; module: AssetModule }>();
  /** Directories with which the user replaced declared ones, by asset id. */
  overrides: ReadonlyMap<string, string>;

  constructor(registry: AssetRegistry, overrides: ReadonlyMap<string, string> = new Map()) {
    this.overrides = overrides;
    this.reload(registry);
  }

  reload(registry: AssetRegistry, overrides = this.overrides): this {
    this.index.clear();
    this.errors = [];
    this.overrides = overrides;
    for (const module of registry.enabled()) {
      for (const declaration of module.manifest.contributes?.assets ?? []) {
        const first = this.index.get(declaration.id)?.module.manifest.id;
        if (first === undefined) this.index.set(declaration.id, { declaration, module });
        else this.errors.push(`Duplicate asset id: ${declaration.id} (${first}, ${module.manifest.id})`);
      }
    }
    return this;
  }

  /**
   * Returns the asset after checking its contents. Returns nothing if no module declares it, or if it is optional and
   * missing.
   */
  async resolve(id: string): Promise<ResolvedAsset | undefined> {
    const asset = this.find(id);
    if (asset?.integrityPath !== undefined) {
      if (!existsSync(asset.integrityPath)) throw new Error(`Asset integrity file is missing: ${id}`);
      await verifyChecksumFile(asset.resolvedPath, asset.integrityPath);
    }
    return asset;
  }

  /** Like `resolve`, but without checking the contents. */
  find(id: string): ResolvedAsset | undefined {
    const found = this.index.get(id);
    if (!found) return undefined;
    const { declaration, module } = found;
    const override = this.overrides.get(id);
    const resolvedPath = override === undefined ? resolve(module.packageRoot, declaration.path) : resolve(override);
    if (override === undefined && !isWithin(module.packageRoot, resolvedPath)) {
      throw new Error(`Asset path escapes package root: ${id}`);
    }
    if (!existsSync(resolvedPath)) {
      if (declaration.required === false) return undefined;
      throw new Error(`Required asset is missing: ${id}`);
    }
    const { integrityFile } = declaration;
    const integrityPath =
      override === undefined
        ? integrityFile && resolve(module.packageRoot, integrityFile)
        : integrityFile && join(resolvedPath, basename(integrityFile));
    return {
      ...declaration,
      moduleId: module.manifest.id,
      moduleVersion: module.manifest.version,
      moduleOrigin: module.origin,
      resolvedPath,
      ...(integrityPath && { integrityPath }),
    };
  }
}
