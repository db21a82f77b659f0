export function Heading({ children }: { children: string }) {
  return <h2 className="gallery__heading">{children}</h2>;
}
