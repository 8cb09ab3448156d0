import { type ComponentType, type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { whyCodeIsMissing } from './outdated-page.ts';

/**
 * A view whose code is fetched when it is first shown. A fetch that fails is thrown to the nearest `ErrorBoundary`,
 * whose retry fetches again; React's own `lazy` would keep the failure for as long as the page lives.
 */
export function lazyView<Props extends object>(
  load: () => Promise<{ default: ComponentType<Props> }>,
  placeholder: ReactNode = <Loading />,
): ComponentType<Props> {
  let loaded: ComponentType<Props> | undefined;

  return function LazyView(props: Props) {
    const [View, setView] = useState(() => loaded);
    const [failure, setFailure] = useState<{ cause: unknown }>();

    useEffect(() => {
      if (View) return;
      let isShown = true;
      load().then(
        (module) => {
          loaded = module.default;
          if (isShown) setView(() => module.default);
        },
        async (cause) => {
          const reason = await whyCodeIsMissing(cause);
          if (isShown) setFailure({ cause: reason });
        },
      );
      return () => {
        isShown = false;
      };
    }, [View]);

    if (failure) throw failure.cause;
    return View ? <View {...props} /> : placeholder;
  };
}

function Loading() {
  const { t } = useTranslation();
  return (
    <p className="note" role="status">
      {t('common.loading')}
    </p>
  );
}
