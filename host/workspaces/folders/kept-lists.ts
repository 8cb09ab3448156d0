import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type JsonRecord, parseJsonRecord } from '../../../contracts/common.ts';
import {
  type ConversationRecord,
  parseWorkspaceManifestStructured,
  type WorkspaceManifest,
} from '../../../contracts/workspace.ts';
import { logHostError } from '../../../node/diagnostic-log.ts';
import { replaceFileAtomic } from '../../../node/json-storage.ts';
import { readFirstRow } from '../../util/first-row.ts';
import { lastingIdentity } from './directory-identity.ts';

/**
 * The latest list of each workspace's conversations, in the user's own data. A folder that was restored from a backup
 * lacks what began later, and one that was cleaned has no list at all. This is only a help: if it is lost, nothing else
 * is.
 */
export class KeptLists {
  private readonly userDataDirectory: string;
  private readonly place: string;

  constructor(userDataDirectory: string) {
    this.userDataDirectory = userDataDirectory;
    this.place = join(userDataDirectory, 'workspace-lists');
  }

  /** `known` is the revision on which the list is based. If a later one is kept, the folder was restored meanwhile. */
  keep(folder: string, list: WorkspaceManifest, known = list.revision): void {
    try {
      const kept = this.isLaterThan({ id: list.id, revision: known }) ? this.of(list.id) : undefined;
      this.write(this.identityOf(folder), kept ? merged(list, kept) : list);
    } catch (error) {
      logHostError('list_not_kept', error, { path: folder });
    }
  }

  /** Keeps the list only if that wasn't done yet, for example by an earlier version or a host that was killed. */
  renew(folder: string, list: WorkspaceManifest): void {
    const about = this.about(`${list.id}.jsonl`);
    if (about.folder !== this.identityOf(folder) || !(Number(about.revision) >= list.revision)) this.keep(folder, list);
  }

  /** Whether this is the very folder in which the workspace was last, and not a copy. It was at `place` then. */
  isOf(folder: string, workspaceId: string, place: string): boolean {
    const identity = existsSync(folder) ? lastingIdentity(folder, this.userDataDirectory, place) : null;
    return identity !== null && this.about(`${workspaceId}.jsonl`).folder === identity;
  }

  of(workspaceId: string): WorkspaceManifest | undefined {
    try {
      const [, list] = readFileSync(this.file(workspaceId), 'utf8').split('\n');
      return parseWorkspaceManifestStructured(parseJsonRecord(list)).value ?? undefined;
    } catch {
      return undefined;
    }
  }

  isLaterThan({ id, revision }: Pick<WorkspaceManifest, 'id' | 'revision'>): boolean {
    return Number(this.about(`${id}.jsonl`).revision) > revision;
  }

  /** Returns the list of the workspace that this very folder was, whatever its name. */
  ofFolder(folder: string): WorkspaceManifest | undefined {
    const identity = existsSync(this.place) ? this.identityOf(folder) : null;
    if (identity === null) return undefined;
    const name = readdirSync(this.place).find((file) => this.about(file).folder === identity);
    return name === undefined ? undefined : this.of(basename(name, '.jsonl'));
  }

  /** Keeps the list only for copies that have records of their own. */
  forgetFolder(workspaceId: string): void {
    const list = this.of(workspaceId);
    if (list) this.write(null, list);
  }

  remove(workspaceId: string): void {
    rmSync(this.file(workspaceId), { force: true });
  }

  /** The first line is all that is needed of most lists, of which there may be hundreds. */
  private write(folder: string | null, list: WorkspaceManifest): void {
    mkdirSync(this.place, { recursive: true, mode: 0o700 });
    const about = { schemaVersion: 1, folder, revision: list.revision };
    replaceFileAtomic(this.file(list.id), `${JSON.stringify(about)}\n${JSON.stringify(list)}\n`);
  }

  private identityOf(folder: string): string | null {
    return lastingIdentity(folder, this.userDataDirectory);
  }

  private about(name: string): JsonRecord {
    try {
      return readFirstRow(join(this.place, name))?.members ?? {};
    } catch {
      return {};
    }
  }

  private file(workspaceId: string): string {
    return join(this.place, `${workspaceId}.jsonl`);
  }
}

/** Returns what either list has. Where both have it, the latest is right, but nothing comes back that was deleted. */
export function merged(latest: WorkspaceManifest, other: WorkspaceManifest): WorkspaceManifest {
  const others = new Map(other.conversations.map((record) => [record.id, record]));
  const conversations = latest.conversations.map((record): ConversationRecord => {
    const twin = others.get(record.id);
    others.delete(record.id);
    if (!twin || record.state === 'deleted') return record;
    if (twin.deletion) return twin;
    return record.plan ? record : { ...record, ...planOf(twin) };
  });
  const revision = Math.max(latest.revision, other.revision) + 1;
  return { ...latest, revision, conversations: [...conversations, ...others.values()] };
}

/** Without its plan, a conversation is like one of an earlier version: somebody must confirm a new one. */
export function withoutPlan(record: ConversationRecord): ConversationRecord {
  return { ...record, plan: null, creationRequestId: null, creationInputSha256: null };
}

function planOf({ plan, creationRequestId, creationInputSha256 }: ConversationRecord) {
  return { plan, creationRequestId, creationInputSha256 };
}
