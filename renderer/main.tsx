import { createRoot } from "react-dom/client";
import { App } from "./shell/App.tsx";
import { resolveStartupTheme } from "./state/appearance.ts";

const root = document.documentElement;
root.dataset.theme = resolveStartupTheme(location.search, root.dataset.theme);

createRoot(document.getElementById("root") as HTMLElement).render(<App />);
