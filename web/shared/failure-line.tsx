/** What went wrong, shown also where a long form was scrolled away from it. An empty text draws nothing. */
export function FailureLine({ text }: { text: string }) {
  if (!text) return null;
  return (
    <p key={text} ref={bringIntoView} className="alert" role="alert">
      {text}
    </p>
  );
}

function bringIntoView(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' });
}
