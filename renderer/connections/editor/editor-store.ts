import { createContext, useContext } from "react";
import { createStore, type StoreApi, useStore } from "zustand";
import type { ConnectionConfig, RdpDisplay } from "../../../bridge/records/connections.ts";
import { useAppStore } from "../../state/app-store.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { changeConnectionType, type TypeChange } from "./connection-type.ts";
import {
  type ConnectionDraft,
  draftOfNewConnection,
  draftOfStoredConnection,
  parseBoundedInteger,
  type Range,
  serializeConnectionDraft,
} from "./draft.ts";
import { DEFAULT_RDP_DISPLAY } from "./rdp-display.ts";
import { type EditorSection, type Problem, validateConnectionConfig } from "./validate-connection.ts";

/** A function gets the current record. */
type Changes = Partial<ConnectionConfig> | ((config: ConnectionConfig) => Partial<ConnectionConfig>);

export interface EditorState extends ConnectionDraft {
  /** The record being edited; none for a new one. */
  readonly stored: ConnectionConfig | undefined;
  section: EditorSection;
  /** What the last check found and was not touched since, by the id of the control. */
  problems: Readonly<Record<string, Problem>>;
  /** Says the first problem once more, for sections in which its control may be out of sight. */
  advancedError: string | undefined;
  submitError: string | undefined;
  duplicateWarning: string | undefined;
  /** Secrets shown as plain text, by the id of the field. */
  visibleSecrets: Readonly<Record<string, boolean>>;
  typeChange: TypeChange | undefined;

  /** Changes the record, and clears the problems of all controls whose ids begin with one of `touched`. */
  change(changes: Changes, ...touched: string[]): void;
  changeRdp(changes: RdpDisplay, ...touched: string[]): void;
  changeType(type: ConnectionConfig["type"]): void;
  setPortInput(text: string): void;
  /** Keeps what is typed into a number field until `commitNumber`. */
  typeNumber(fieldId: string, text: string, value: number | undefined): void;
  /** Hands a typed number over if it is one; otherwise the text stays, for the next check to report. */
  commitNumber(fieldId: string, range: Range, take: (value: number) => void): void;
  /** Drops what was typed into the number fields whose ids begin with one of the prefixes. */
  dropDrafts(...prefixes: string[]): void;
  touch(...prefixes: string[]): void;
  /** Shows a problem that came up by itself. */
  report(problem: Problem): void;
  setSubmitError(message: string | undefined): void;
  showSection(section: EditorSection): void;
  showSecret(fieldId: string, isVisible: boolean): void;
  isDirty(): boolean;
  /** Shows what is wrong, or returns the record to save. */
  validate(): ConnectionConfig | undefined;
}

type Editor = StoreApi<EditorState>;

/** The state of one open form. */
export function createEditorStore(stored: ConnectionConfig | undefined, folderId?: string): Editor {
  const ssh = useAppStore.getState().settings?.ssh;
  const draft = stored ? draftOfStoredConnection(stored) : draftOfNewConnection(ssh, folderId);
  const start = serializeConnectionDraft(draft);

  return createStore<EditorState>()((set, get) => ({
    ...draft,
    stored,
    section: "basic",
    problems: {},
    advancedError: undefined,
    submitError: undefined,
    duplicateWarning: undefined,
    visibleSecrets: {},
    typeChange: undefined,

    change: (changes, ...touched) => {
      set(({ config }) => ({ config: { ...config, ...(typeof changes === "function" ? changes(config) : changes) } }));
      get().touch(...touched);
    },
    changeRdp: (changes, ...touched) =>
      get().change({ rdp: { ...DEFAULT_RDP_DISPLAY, ...get().config.rdp, ...changes } }, ...touched),
    changeType: (type) => {
      const { config, typeChange, problems } = get();
      if (type === config.type) return;
      set(changeConnectionType(get(), type, ssh, typeChange));
      // The port is another one, each type asks for secrets in its own way, and has the other sections to itself.
      const elsewhere = Object.values(problems).filter(({ section }) => section !== "basic");
      const fieldIds = elsewhere.map(({ fieldId }) => fieldId);
      get().touch("connection-port", "connection-password", "connection-private-key", ...fieldIds);
    },
    setPortInput: (portInput) => {
      set({ portInput });
      get().touch("connection-port");
    },
    typeNumber: (fieldId, text, value) => {
      const { [fieldId]: _, ...others } = get().numberDrafts;
      // The old number typed again is no change.
      set({ numberDrafts: text === String(value ?? "") ? others : { ...others, [fieldId]: text } });
      get().touch(fieldId);
    },
    commitNumber: (fieldId, range, take) => {
      const number = parseBoundedInteger(get().numberDrafts[fieldId] ?? "", range);
      if (number === undefined) return;
      take(number);
      get().dropDrafts(fieldId);
    },
    dropDrafts: (...prefixes) => set(({ numberDrafts }) => ({ numberDrafts: without(numberDrafts, prefixes) })),
    touch: (...prefixes) =>
      set(({ problems, advancedError }) => ({
        problems: without(problems, prefixes),
        advancedError: prefixes.length > 0 ? undefined : advancedError,
      })),
    report: (problem) =>
      set(({ problems, advancedError }) => ({
        problems: { ...problems, [problem.fieldId]: problem },
        advancedError: problem.section === "basic" ? advancedError : problem.message,
      })),
    setSubmitError: (submitError) => set({ submitError }),
    showSection: (section) => set({ section }),
    showSecret: (fieldId, isVisible) =>
      set(({ visibleSecrets }) => ({ visibleSecrets: { ...visibleSecrets, [fieldId]: isVisible } })),
    isDirty: () => serializeConnectionDraft(get()) !== start,
    validate: () => {
      const { connections } = useConnectionStore.getState();
      const { problems, duplicateWarning, normalized } = validateConnectionConfig(
        shownPart(get()),
        stored,
        connections,
      );
      const first = problems[0];
      set({
        problems: Object.fromEntries(problems.map((problem) => [problem.fieldId, problem])),
        duplicateWarning,
        submitError: undefined,
        advancedError: first?.section === "basic" ? undefined : first?.message,
        section: first?.section ?? get().section,
      });
      if (first) requestAnimationFrame(() => document.getElementById(first.fieldId)?.focus());
      if (normalized) set({ config: normalized, portInput: String(normalized.port) });
      return normalized;
    },
  }));
}

/** A remote desktop is saved without what only SSH uses. The form has no field where that could be put right. */
function shownPart({ config, portInput, numberDrafts }: ConnectionDraft): ConnectionDraft {
  if (config.type !== "rdp") return { config, portInput, numberDrafts };
  return {
    config: { ...config, proxy: undefined, proxyJump: undefined, tunnels: [] },
    portInput,
    numberDrafts: Object.fromEntries(Object.entries(numberDrafts).filter(([fieldId]) => fieldId.startsWith("rdp-"))),
  };
}

/** The entries whose keys begin with none of the prefixes. */
const without = <Value>(entries: Readonly<Record<string, Value>>, prefixes: string[]): Record<string, Value> =>
  Object.fromEntries(Object.entries(entries).filter(([key]) => !prefixes.some((prefix) => key.startsWith(prefix))));

export const EditorContext = createContext<Editor | null>(null);

/** The form around the component. */
export function useEditor(): EditorState {
  const editor = useContext(EditorContext);
  if (!editor) throw new Error("There is no connection editor around this component");
  return useStore(editor);
}
