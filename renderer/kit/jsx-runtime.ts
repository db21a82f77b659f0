/**
 * React's functions for elements, as the page's views are compiled to them. Names of files, processes and hosts come
 * from servers and are shown everywhere, so every text that an element shows passes through here, where invisible
 * characters are made visible.
 */
import type { Key } from "react";
import * as development from "react/jsx-dev-runtime";
import * as production from "react/jsx-runtime";
import { showHidden, showHiddenInName } from "../../bridge/visible-text.ts";

export const { Fragment } = production;

type Props = Record<string, unknown>;
type Create = (type: never, props: Props, key?: Key, ...others: never[]) => unknown;

const SHOWN_PROPS = ["children", "title", "alt", "aria-label", "data-tooltip"];

const withVisibleTexts =
  <Function extends Create>(create: Function) =>
  (...[type, props, ...others]: Parameters<Function>) =>
    create(type, isShown(type) ? visibleProps(type, props) : props, ...others);

export const jsx = withVisibleTexts(production.jsx as Create);
export const jsxs = withVisibleTexts(production.jsxs as Create);
/** Missing in a production build. */
export const jsxDEV = withVisibleTexts((development as unknown as { jsxDEV: Create }).jsxDEV);

/** A component passes its texts on to such an element. */
const isShown = (type: unknown) => typeof type === "string" || type === Fragment;

function visibleProps(type: unknown, props: Props): Props {
  // HTML's element for a name whose writing direction is not known.
  const show = type === "bdi" ? showHiddenInName : showHidden;
  const visible = (value: unknown) => (typeof value === "string" ? show(value) : value);
  let shown = props;
  for (const name of SHOWN_PROPS) {
    const value = props[name];
    const hides = Array.isArray(value) ? value.some((part) => visible(part) !== part) : visible(value) !== value;
    if (hides) shown = { ...shown, [name]: Array.isArray(value) ? value.map(visible) : visible(value) };
  }
  return shown;
}
