/** A window made for a tab that was moved out of another one. */
export const isDetachedWindow = new URLSearchParams(location.search).has("child");
