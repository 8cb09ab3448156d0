import { type ComponentType, useState } from 'react';
import { ErrorBoundary } from './error-boundary.tsx';
import { lazyView } from './lazy-view.tsx';

/** A dialog whose code loads when it is first opened. From then on it keeps its state, even while it is closed. */
export function lazyDialog<Props extends { readonly open: boolean; onOpenChange: (open: boolean) => void }>(
  load: () => Promise<ComponentType<Props>>,
): ComponentType<Props> {
  const View = lazyView<Props>(async () => ({ default: await load() }), null);

  return function LazyDialog(props: Props) {
    const [wasOpened, setOpened] = useState(props.open);
    if (props.open && !wasOpened) setOpened(true);
    function giveUp() {
      setOpened(false);
      props.onOpenChange(false);
    }
    return (
      wasOpened && (
        <ErrorBoundary onClose={giveUp}>
          <View {...props} />
        </ErrorBoundary>
      )
    );
  };
}
