import { focusWhileScrolling } from '../shared/scroll-focus.ts';

/** A record as the host wrote it, for those who look for a cause. */
export function JsonText({ value }: { value: object }) {
  return (
    <pre ref={focusWhileScrolling} className="raw-text">
      {JSON.stringify(value, null, 2)}
    </pre>
  );
}
