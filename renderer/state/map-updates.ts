/** The same map when it has none of these keys, so that nothing is drawn again. */
export function withoutKeys<Value>(
  map: ReadonlyMap<string, Value>,
  isDropped: (key: string) => boolean,
): ReadonlyMap<string, Value> {
  const remaining = new Map([...map].filter(([key]) => !isDropped(key)));
  return remaining.size === map.size ? map : remaining;
}

export const withoutKey = <Value>(map: ReadonlyMap<string, Value>, key: string): ReadonlyMap<string, Value> =>
  withoutKeys(map, (other) => other === key);

/** The same set when it already is as asked for. */
export function withMember(set: ReadonlySet<string>, member: string, isPresent: boolean): ReadonlySet<string> {
  if (set.has(member) === isPresent) return set;
  const changed = new Set(set);
  if (isPresent) changed.add(member);
  else changed.delete(member);
  return changed;
}
