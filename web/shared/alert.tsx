import type { ReactNode, Ref } from 'react';

/** An error message. Without a text it shows nothing. */
export function Alert({ ref, children }: { ref?: Ref<HTMLParagraphElement>; children: ReactNode }) {
  if (!children) return null;
  return (
    <p ref={ref} className="alert" role="alert">
      {children}
    </p>
  );
}

/** An error message that scrolls into view, for long forms. */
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
