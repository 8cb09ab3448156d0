import { memo, useEffect, useState } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import type { FileContent } from '../runtime/session-commands.ts';
import { failureText } from '../shared/failure-text.ts';
import type { FileClassification } from '../shared/files.ts';
import { readTable } from './read-table.ts';
import type { Sheet } from './spreadsheet-worker.ts';

/** So many rows are drawn in one go; the page answers in between. */
const BATCH = 500;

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
    setTable(undefined);
    setError(undefined);
    readTable(extension, file, end.signal).then(
      (read) => {
        if (!end.signal.aborted) setTable(read);
      },
      (cause) => {
        if (!end.signal.aborted) setError(failureText(cause, ''));
      },
    );
    return () => end.abort();
  }, [extension, file]);

  if (error !== undefined) {
    return (
      <p className="alert" role="alert">
        {error || t('workspace.tableParseFailed')}
      </p>
    );
  }
  if (!table) return <p className="note">{t('workspace.reading')}</p>;
  const [header, ...rows] = table.rows;
  if (!header) return <p className="note">{t('workspace.tableEmpty')}</p>;
  return (
    <>
      {table.name && <p className="note">{t('workspace.sheet', { name: table.name })}</p>}
      <Rows header={header} rows={rows} />
    </>
  );
}

function Rows({ header, rows }: { header: readonly string[]; rows: Sheet['rows'] }) {
  const [batches, setBatches] = useState(1);
  const isWhole = batches * BATCH >= rows.length;
  useEffect(() => {
    if (isWhole) return;
    const timer = setTimeout(() => setBatches(batches + 1));
    return () => clearTimeout(timer);
  }, [batches, isWhole]);

  return (
    <table className="table-preview">
      <thead>
        <tr>
          {header.map((cell, column) => (
            <th key={column}>{cell}</th>
          ))}
        </tr>
      </thead>
      {Array.from({ length: batches }, (_, batch) => (
        <RowBatch key={batch} rows={rows} start={batch * BATCH} columns={header.length} />
      ))}
    </table>
  );
}

const RowBatch = memo(function RowBatch({
  rows,
  start,
  columns,
}: {
  rows: Sheet['rows'];
  start: number;
  columns: number;
}) {
  return (
    <tbody>
      {rows.slice(start, start + BATCH).map((row, index) => (
        <tr key={index}>
          {Array.from({ length: columns }, (_, column) => (
            <td key={column}>{row[column]}</td>
          ))}
        </tr>
      ))}
    </tbody>
  );
});
