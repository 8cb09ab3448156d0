import { focusWhileScrolling } from '../shared/scroll-focus.ts';

/** Shows a record exactly as the host sent it, for people who look for a cause. */
export function JsonText({ value }: { value: object }) {
  return (
    <pre ref={focusWhileScrolling} className="raw-text">
      {JSON.stringify(value, null, 2)}
    </pre>
  );
}
