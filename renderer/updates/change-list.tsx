import "./change-list.css";

/** What a release changes, one bullet for each item. */
export function ChangeList({ items }: { items: readonly string[] }) {
  return (
    <ul className="change-list">
      {[...new Set(items)].map((item) => (
        <li key={item}>{item}</li>
      ))}
    </ul>
  );
}
