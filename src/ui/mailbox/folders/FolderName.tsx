/** A folder with those above it. Where there is too little room, the path is cut, and the name stays. */
export function FolderName({ path, label }: { path?: string | undefined; label: string }) {
  return (
    <span className="folder-name">
      {path && <small>{path} / </small>}
      <span>{label}</span>
    </span>
  );
}
