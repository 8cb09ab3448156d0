import type { ReactNode, Ref } from 'react';

/** What went wrong. Without a text it draws nothing. */
export function Alert({ ref, children }: { ref?: Ref<HTMLParagraphElement>; children: ReactNode }) {
  if (!children) return null;
  return (
    <p ref={ref} className="alert" role="alert">
      {children}
    </p>
  );
}

/** What went wrong, shown also where a long form was scrolled away from it. */
export function FailureLine({ text }: { text: string }) {
  return (
    <Alert key={text} ref={bringIntoView}>
      {text}
    </Alert>
  );
}

export function bringIntoView(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' });
}
