/** Stands in a panel that has nothing to show, and says why. */
export function WorkspaceEmptyState({ title, description }: { title: string; description: string }) {
  return (
    <div className="workspace-empty-state">
      <strong>{title}</strong>
      <p>{description}</p>
    </div>
  );
}
