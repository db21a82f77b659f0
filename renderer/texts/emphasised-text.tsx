/**
 * Shows the parts of a text of which the middle one stands out:
 * `<EmphasisedText parts={splitAtEmphasis("connectionTree.deleteFolderMessage", { name })} />`.
 */
export function EmphasisedText({ parts: [before, emphasised, after] }: { parts: readonly string[] }) {
  return (
    <>
      {before}
      <strong>{emphasised}</strong>
      {after}
    </>
  );
}
