/*
 * Loads the models and modules that a new conversation can use and holds the user's choices beside
 * them. Opening the form, another workspace object or a reload starts a load. Its result fills the
 * form from the workspace's defaults, or only supplies a missing model if the form was already
 * filled for the same defaults. Input goes through `change` into both the state and a ref, so that
 * a fill can put back what was entered during its load.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { SessionOptionModule } from '../../contracts/platform-overview.ts';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import { type ModelOption, modelOptionLabel } from '../shared/models.ts';
import { chosenByDefault, EMPTY_SCOPE, type ModuleChoice, scopeOf, type TaskScope } from './session-choices.ts';

interface SessionChoices {
  readonly model: string;
  readonly scope: TaskScope;
  readonly modules: ModuleChoice;
}

interface LoadedChoices {
  readonly models: readonly ModelOption[];
  readonly modules: readonly SessionOptionModule[];
  readonly choices: SessionChoices;
  change(change: Partial<SessionChoices>): void;
  readonly isLoading: boolean;
  /** While there is an error, nothing can be sent. */
  readonly loadError: string | undefined;
  reload(): void;
}

const NOTHING_CHOSEN: SessionChoices = { model: '', scope: EMPTY_SCOPE, modules: new Map() };

/**
 * The available choices and the user's own. The available ones are loaded whenever the form opens or changes to another
 * workspace. The form is filled again when the workspace or its defaults change, and otherwise keeps what the user
 * entered.
 */
export function useSessionChoices(
  isOpen: boolean,
  workspace: WorkspaceIndexEntry | undefined,
  onLoadStart: () => void,
): LoadedChoices {
  const [models, setModels] = useState<readonly ModelOption[]>([]);
  const [modules, setModules] = useState<readonly SessionOptionModule[]>([]);
  const [choices, setChoices] = useState(NOTHING_CHOSEN);
  const [isLoading, setLoading] = useState(true);
  const [loadError, setLoadError] = useState<string>();
  const [count, setCount] = useState(0);
  // Names what the form was last filled for, such as "w1:3" for workspace w1 with defaults
  // revision 3, or "new" without a workspace.
  const filledFor = useRef<string>(undefined);
  /** What the user has entered while the choices were loading. */
  const entered = useRef<Partial<SessionChoices>>({});
  // Holds the latest callback, so that the effect needn't depend on it. As a dependency, a
  // function created on each render would start a load each time.
  const start = useRef(onLoadStart);
  start.current = onLoadStart;

  useEffect(() => {
    if (!isOpen) return;
    // The cleanup clears this, so a slow answer for a former workspace can't overwrite the current
    // one.
    let isLatest = true;
    setLoading(true);
    setLoadError(undefined);
    // Input from before this load must not be laid over the defaults of another workspace.
    entered.current = {};
    start.current();
    const { platform } = browserKernel.commands;
    Promise.all([platform.getAvailableModels(), platform.getSessionOptions()])
      .then(([available, options]) => {
        if (!isLatest) return;
        const offered = available.map(modelOptionLabel).filter(({ reference }) => reference);
        setModels(offered);
        setModules(options.modules);
        const context = workspace ? `${workspace.id}:${workspace.defaultsRevision}` : 'new';
        const isFilled = context === filledFor.current;
        filledFor.current = context;
        const { modelSpec, profile } = workspace?.defaults ?? {};
        // An empty model in the defaults also falls back to the first one offered, and to '' if
        // there is none.
        const model = modelSpec || offered[0]?.reference || '';
        // Input made during the load comes last and wins over the defaults. In the other case the
        // state already contains it.
        setChoices((former) =>
          isFilled
            ? { ...former, model: former.model || model }
            : {
                model,
                scope: scopeOf(profile),
                modules: chosenByDefault(profile, options.modules),
                ...entered.current,
              },
        );
        setLoading(false);
      })
      .catch((cause) => {
        if (!isLatest) return;
        setLoadError(failureText(cause));
        setLoading(false);
      });
    return () => {
      isLatest = false;
    };
  }, [isOpen, workspace, count]);
  const reload = useCallback(() => setCount((former) => former + 1), []);
  // Loads again only after a failure.
  useHostReturn(() => {
    if (loadError !== undefined) reload();
  });

  return {
    models,
    modules,
    choices,
    change: useCallback((change) => {
      // The state alone isn't enough, because a fill replaces it.
      entered.current = { ...entered.current, ...change };
      setChoices((former) => ({ ...former, ...change }));
    }, []),
    isLoading,
    loadError,
    reload,
  };
}
