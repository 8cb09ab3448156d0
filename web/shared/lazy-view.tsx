import { type ComponentType, type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { whyCodeIsMissing } from './outdated-page.ts';

/**
 * A view whose code loads when it is first shown. If that fails, the nearest `ErrorBoundary` shows the error, and its
 * retry loads the code again. React's own `lazy` would keep the error until the page is reloaded.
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
