import type { PagePort } from "../../desktop/types.ts";
import { makePageScope } from "./page-scope.ts";
import { StandInCore } from "./stand-in-core.ts";

/** The core that the stores of this process talk to. Import it before them: it also makes what they need of a page. */
export const core = new StandInCore();

const port: PagePort = { send: (text) => core.receive(text), onMessage: null, pathForFile: () => "" };
core.send = (text) => port.onMessage?.(text);
makePageScope(port);
