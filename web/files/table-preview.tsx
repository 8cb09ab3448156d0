/*
 * Reads a table file and draws it in growing portions. TablePreview loads the sheet, cuts it with
 * shownPart and splits off the first row as header. Rows then adds one RowBatch after another
 * until all the rows are drawn.
 */
import { memo, useEffect, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import type { FileContent } from '../runtime/session-commands.ts';
import { Alert } from '../shared/alert.tsx';
import type { FileClassification } from '../shared/files.ts';
import type { Sheet } from './read-spreadsheet.ts';
import { readTable } from './read-table.ts';
import { shownPart } from './table-part.ts';

/** How much is drawn at once. The page can react to the user in between. */
const BATCH_ROWS = 500;
const BATCH_CELLS = 20_000;

export function TablePreview({
  classification: { extension },
  file,
}: {
  classification: FileClassification;
  file: FileContent;
}) {
  const { t } = useTranslation();
  const [table, setTable] = useState<Sheet>();
  const [error, setError] = useState<string>();

  useEffect(() => {
    const end = new AbortController();
    setError(undefined);
    readTable(extension, file, end.signal).then(
      (read) => {
        if (!end.signal.aborted) setTable(read);
      },
      (cause) => {
        // An abort rejects a spreadsheet's read as well, and must not appear as an error of the
        // next file.
        if (!end.signal.aborted) setError(failureText(cause, ''));
      },
    );
    return () => end.abort();
  }, [extension, file]);

  // An empty text is still a failure and gets the general message, so only undefined means none.
  if (error !== undefined) {
    return <Alert>{error || t('workspace.tableParseFailed')}</Alert>;
  }
  if (!table) return <p className="note">{t('workspace.reading')}</p>;
  const {
    rows: [header, ...rows],
    isWhole,
  } = shownPart(table.rows);
  if (!header) return <p className="note">{t('workspace.tableEmpty')}</p>;
  return (
    <>
      {table.name && <p className="note">{t('workspace.sheet', { name: table.name })}</p>}
      {!isWhole && <p className="note">{t('workspace.tableBeginning')}</p>}
      <Rows header={header} rows={rows} />
    </>
  );
}

function Rows({ header, rows }: { header: readonly string[]; rows: Sheet['rows'] }) {
  const [batches, setBatches] = useState(1);
  // 10 columns give 500 rows per batch, 100 columns give 200, and 16,384 columns give 1.
  const size = Math.max(1, Math.min(BATCH_ROWS, Math.floor(BATCH_CELLS / header.length)));
  const isWhole = batches * size >= rows.length;
  useEffect(() => {
    if (isWhole) return;
    // Each batch waits for a timer, which lets the page handle input first. 1,200 rows in batches
    // of 500 need three.
    const timer = setTimeout(() => setBatches(batches + 1));
    return () => clearTimeout(timer);
  }, [batches, isWhole]);

  return (
    <table className="data-table">
      <thead>
        <tr>
          {header.map((cell, column) => (
            <th key={column}>{cell}</th>
          ))}
        </tr>
      </thead>
      {Array.from({ length: batches }, (_, batch) => (
        <RowBatch key={batch} rows={rows} start={batch * size} size={size} columns={header.length} />
      ))}
    </table>
  );
}

/**
 * Thanks to memo, earlier batches aren't drawn again when one is added. This needs the same rows
 * array each time, which holds while only the state of Rows changes.
 */
const RowBatch = memo(function RowBatch({
  rows,
  start,
  size,
  columns,
}: {
  rows: Sheet['rows'];
  start: number;
  size: number;
  /**
   * The header's width. Shorter rows are filled up with empty cells, and what exceeds it isn't
   * drawn.
   */
  columns: number;
}) {
  return (
    <tbody>
      {rows.slice(start, start + size).map((row, index) => (
        <tr key={index}>
          {Array.from({ length: columns }, (_, column) => (
            <td key={column}>{row[column]}</td>
          ))}
        </tr>
      ))}
    </tbody>
  );
});
