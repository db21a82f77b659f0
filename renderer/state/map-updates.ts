/** Returns a copy without these keys, or the same map if it has none of them, so that nothing is drawn again. */
export function withoutKeys<Value>(
  map: ReadonlyMap<string, Value>,
  isDropped: (key: string) => boolean,
): ReadonlyMap<string, Value> {
  const remaining = new Map([...map].filter(([key]) => !isDropped(key)));
  return remaining.size === map.size ? map : remaining;
}

export const withoutKey = <Value>(map: ReadonlyMap<string, Value>, key: string): ReadonlyMap<string, Value> =>
  withoutKeys(map, (other) => other === key);

/** Returns a copy with or without the member, or the same set if that changes nothing. */
export function withMember(set: ReadonlySet<string>, member: string, isPresent: boolean): ReadonlySet<string> {
  if (set.has(member) === isPresent) return set;
  const changed = new Set(set);
  if (isPresent) changed.add(member);
  else changed.delete(member);
  return changed;
}
