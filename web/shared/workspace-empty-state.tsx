/** Fills a panel that has nothing to show, and says why. */
export function WorkspaceEmptyState({
  mark,
  title,
  description,
}: {
  mark?: string;
  title: string;
  description: string;
}) {
  return (
    <div className="workspace-empty-state">
      {mark && <span aria-hidden="true">{mark}</span>}
      <strong>{title}</strong>
      <p>{description}</p>
    </div>
  );
}
