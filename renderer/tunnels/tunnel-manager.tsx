import { type MouseEvent, useEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import { errorFrom } from "../../bridge/error-kinds.ts";
import type { ListedTunnel, TunnelConfig } from "../../bridge/records/connections.ts";
import { Button } from "../kit/button.tsx";
import { ContentState } from "../kit/content-state.tsx";
import { DialogShell } from "../kit/dialog/dialog-shell.tsx";
import { joinClasses } from "../kit/join-classes.ts";
import { useConfirm } from "../kit/question/use-confirm.tsx";
import { useConnectionStore } from "../state/connection-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import type { DialogProps } from "../state/open-dialog.ts";
import { sessionInFront } from "../state/tabs.ts";
import { useText } from "../texts/index.ts";
import { EMPTY_TUNNEL, ruleOf, TUNNEL_TYPES } from "./new-tunnel.ts";
import { TunnelForm } from "./tunnel-form.tsx";
import { createTunnelStore } from "./tunnel-store.ts";
import "./tunnel-manager.css";

/** The forwards of the session in front. What is added here lasts as long as the session, and is not saved. */
export function TunnelManager({ onClose }: DialogProps) {
  const t = useText();
  const session = useConnectionStore((state) => state.sessions.get(sessionInFront(state) ?? ""));
  return (
    <DialogShell
      className="tunnel-manager"
      title={t("tunnelManager.title")}
      onClose={onClose}
      footer={
        <Button variant="secondary" onClick={onClose}>
          {t("tunnelManager.close")}
        </Button>
      }
    >
      {session ? (
        <SessionTunnels key={session.id} sessionId={session.id} name={session.connectionName} />
      ) : (
        <ContentState title={t("tunnelManager.connectServerFirst")} />
      )}
    </DialogShell>
  );
}

function SessionTunnels({ sessionId, name }: { sessionId: string; name: string }) {
  const t = useText();
  const { confirm, dialog: question } = useConfirm();
  const [store] = useState(() => createTunnelStore(sessionId));
  const { tunnels, pendingTunnelIds, follow, create, toggle, remove } = useStore(store);
  const [entries, setEntries] = useState(EMPTY_TUNNEL);
  const [isFormShown, setFormShown] = useState(false);
  const addButton = useRef<HTMLButtonElement>(null);
  useEffect(follow, [follow]);

  // The control next to the form, which would otherwise get the focus, deletes a tunnel.
  const hideForm = () => {
    setFormShown(false);
    addButton.current?.focus();
  };
  const handleCreate = async () => {
    const result = ruleOf(entries, tunnels ?? []);
    if ("problem" in result) return notify("warning", result.problem);
    if (!(await create(result.rule))) return;
    hideForm();
    setEntries(EMPTY_TUNNEL);
  };
  const handleRemove = async (rule: TunnelConfig) => {
    const message = t("tunnelManager.confirmDeleteMessage", { name: rule.name });
    if (await confirm({ title: t("tunnelManager.confirmDeleteTitle"), message, danger: true })) await remove(rule);
  };

  return (
    <>
      <header className="tunnel-manager__head">
        <span>
          {t("tunnelManager.session")} <strong>{name}</strong>
        </span>
        <Button ref={addButton} variant="secondary" onClick={() => setFormShown(true)}>
          {t("tunnelManager.addTunnel")}
        </Button>
      </header>
      {tunnels?.length ? (
        <ul>
          {tunnels.map((rule) => (
            <TunnelRow
              key={rule.id}
              rule={rule}
              isBusy={pendingTunnelIds.includes(rule.id)}
              onToggle={() => toggle(rule)}
              onRemove={() => handleRemove(rule)}
            />
          ))}
        </ul>
      ) : (
        <p className="tunnel-manager__none">{tunnels ? t("tunnelManager.noTunnelRules") : "..."}</p>
      )}
      {isFormShown && (
        <TunnelForm entries={entries} onChange={setEntries} onCancel={hideForm} onCreate={handleCreate} />
      )}
      {question}
    </>
  );
}

interface TunnelRowProps {
  rule: ListedTunnel;
  isBusy: boolean;
  onToggle(): void;
  onRemove(): void;
}

function TunnelRow({ rule, isBusy, onToggle, onRemove }: TunnelRowProps) {
  const t = useText();
  const { name, type, active, isWaiting, problem, localHost, localPort, remoteHost, remotePort } = rule;
  const isRunning = active && !problem;
  const status = active ? (problem ? "failing" : "running") : isWaiting ? "waiting" : "stopped";
  const ends =
    type === "dynamic"
      ? `:${localPort}`
      : `${localHost || "127.0.0.1"}:${localPort} -> ${remoteHost || "localhost"}:${remotePort}`;
  // A forward starts so fast that the second half of a double click would stop it again.
  const toggleOnce = ({ detail }: MouseEvent) => detail > 1 || onToggle();
  return (
    <li className={joinClasses("tunnel-row", isRunning && "is-active")}>
      <i className="tunnel-row__dot" />
      <div className="tunnel-row__text">
        <strong>{name}</strong>
        <p>{`${t(TUNNEL_TYPES[type].label)}: ${ends}`}</p>
        {problem && <p className="tunnel-row__problem">{errorMessage(errorFrom(problem))}</p>}
      </div>
      <span className="tunnel-row__status">{t(`tunnelManager.${status}`)}</span>
      <Button variant="secondary" size="compact" loading={isBusy} aria-busy={isBusy} onClick={toggleOnce}>
        {t(active || isWaiting ? "tunnelManager.stop" : "tunnelManager.start")}
      </Button>
      <Button variant="danger" size="compact" disabled={isBusy} aria-busy={isBusy} onClick={onRemove}>
        {t("tunnelManager.delete")}
      </Button>
    </li>
  );
}
