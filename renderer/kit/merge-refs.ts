import type { Ref, RefCallback } from "react";

/** One ref callback that sets several refs to the same element. */
export function mergeRefs<Element>(...refs: (Ref<Element> | undefined)[]): RefCallback<Element> {
  return (element) => {
    const endings = refs.map((ref) => {
      if (typeof ref === "function") return ref(element) ?? (() => ref(null));
      if (ref) ref.current = element;
      return () => {
        if (ref) ref.current = null;
      };
    });
    return () => {
      for (const end of endings) end();
    };
  };
}
