/*
 * Shows the plain source at first and swaps in highlighted HTML when `highlightCode` delivers it.
 * A result that `highlightedBefore` already has is used from the first render on.
 */
import { useEffect, useState } from 'react';
import { languageForExtension } from '../shared/files.ts';
import { highlightCode, highlightedBefore } from '../shared/highlight-code.ts';

/** Shows a source file, with colours once they are ready and if its language is known. */
export function CodePreview({ source, extension }: { source: string; extension: string }) {
  const language = languageForExtension(extension);
  const [html, setHtml] = useState(() => highlightedBefore(source, language));

  useEffect(() => {
    let isCurrent = true;
    setHtml(highlightedBefore(source, language));
    void highlightCode(source, language).then((coloured) => {
      // A late result for an earlier source or language must not replace the current one.
      if (isCurrent) setHtml(coloured);
    });
    return () => {
      isCurrent = false;
    };
  }, [source, language]);

  return (
    <pre className="code-preview">
      {html === undefined ? <code>{source}</code> : <code dangerouslySetInnerHTML={{ __html: html }} />}
    </pre>
  );
}
