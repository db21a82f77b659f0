/*
 * Lists the saved connections in an empty tab, where a press connects and a context menu offers
 * more. RecentConnections takes connections and folders from the store and has only the open menu
 * as state of its own. Pointer and keyboard both fill that state with a connection and a position,
 * and ConnectionMenu then calls back to connect, edit or close. Editing and creating share one
 * dialog.
 */
import { CircleAlert, Plus, Server } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, memo, useMemo, useState } from "react";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { ConnectionIcon } from "../connections/connection-icon.tsx";
import { useConnectFromLibrary, useFreshLibrary } from "../connections/use-library.ts";
import { Button } from "../kit/button.tsx";
import { ContentState } from "../kit/content-state.tsx";
import { joinClasses } from "../kit/join-classes.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { openDialog } from "../state/open-dialog.ts";
import { useText } from "../texts/index.ts";
import { ConnectionMenu, type ConnectionMenuPlace } from "./connection-menu.tsx";
import { ParticleSlogan } from "./particle-slogan.tsx";
import { addressOf, recentConnections } from "./recent-connections.ts";
import "./connection-history-view.css";

/** What an empty tab shows: the saved connections, the last used first, to connect with one press. */
export const ConnectionHistoryView = memo(function ConnectionHistoryView() {
  const t = useText();
  return (
    <div className="welcome">
      <ParticleSlogan text={t("connectionHistory.slogan")} />
      <header className="welcome__header">
        <h2>{t("connectionHistory.title")}</h2>
        <Button variant="secondary" icon={<Plus aria-hidden="true" />} onClick={() => editConnection(null)}>
          {t("connectionTree.newConnection")}
        </Button>
      </header>
      <RecentConnections />
    </div>
  );
});

/**
 * With null the dialog is opened for a new connection, otherwise for the one given.
 */
function editConnection(connection: ConnectionConfig | null): void {
  openDialog("connection", { editConnection: connection });
}

function RecentConnections() {
  const t = useText();
  const { isLoaded, failure } = useFreshLibrary();
  const connections = useConnectionStore((state) => state.connections);
  const folders = useConnectionStore((state) => state.folders);
  // Opening or closing the menu renders this component again, but the list is sorted anew only
  // when the connections change.
  const recent = useMemo(() => recentConnections(connections), [connections]);
  const { connectAndNotify: connect } = useConnectFromLibrary();
  const [menu, setMenu] = useState<ConnectionMenuPlace | null>(null);

  function openMenuByPointer(event: MouseEvent, connection: ConnectionConfig): void {
    // Keeps the browser's own context menu from opening as well.
    event.preventDefault();
    setMenu({ connection, x: event.clientX, y: event.clientY, marksRow: true });
  }

  function handleKey(event: KeyboardEvent, connection: ConnectionConfig): void {
    // A button is pressed again and again while Enter is held down.
    if (event.repeat && event.key === "Enter") event.preventDefault();
    // The menu key and Shift+F10 are the two usual ways to ask for a context menu from the
    // keyboard; other keys keep their normal effect on the button.
    if (event.key !== "ContextMenu" && !(event.shiftKey && event.key === "F10")) return;
    event.preventDefault();
    const { left, top } = event.currentTarget.getBoundingClientRect();
    // There is no pointer position to use, so the menu opens 16 pixels inside the corner of the
    // row: a row at 100, 200 puts it at 116, 216.
    setMenu({ connection, x: left + 16, y: top + 16, marksRow: false });
  }

  // Failure and loading matter only while there is nothing to list. Connections already in the
  // store stay visible and usable when a refresh fails.
  if (recent.length === 0) {
    if (failure) return <ContentState icon={CircleAlert} title={failure} />;
    // Until the library is loaded an empty list proves nothing, so the hint that there are no
    // connections is held back.
    if (!isLoaded) return null;
    return (
      <ContentState icon={Server} title={t("connectionHistory.empty")} detail={t("connectionHistory.emptyHint")} />
    );
  }
  // The detail of a click event counts the clicks in a row: 1 for a single click, 2 for the second
  // of a double click, and 0 for a press from the keyboard. Testing for less than 2 thus accepts
  // the keyboard too. The label of each row replaces its cells for screen readers, which is why
  // the column heads are hidden from them. A connection whose folder is not found shows a dash.
  return (
    <div className="recent-connections">
      <div className="recent-connections__head" aria-hidden="true">
        <span>{t("connectionHistory.columnName")}</span>
        <span>{t("connectionHistory.columnIp")}</span>
        <span>{t("connectionHistory.columnGroup")}</span>
        <span>{t("connectionHistory.columnUsername")}</span>
      </div>
      {recent.map((connection) => (
        <button
          key={connection.id}
          type="button"
          className={joinClasses(
            "recent-connections__row",
            menu?.marksRow && menu.connection.id === connection.id && "is-selected",
          )}
          aria-label={`${t("connectionTree.connect")} ${connection.name}`}
          data-tooltip={t("connectionHistory.rowTitle", { name: connection.name })}
          // After the first click of a double click, another connection may stand under the pointer.
          onClick={({ detail }) => detail < 2 && connect(connection)}
          onKeyDown={(event) => handleKey(event, connection)}
          onContextMenu={(event) => openMenuByPointer(event, connection)}
        >
          <span className="recent-connections__name">
            <ConnectionIcon type={connection.type} />
            <span>{connection.name}</span>
          </span>
          <span>{addressOf(connection)}</span>
          <span>{folders.find(({ id }) => id === connection.folderId)?.name ?? "-"}</span>
          <span>{connection.username}</span>
        </button>
      ))}
      {menu && <ConnectionMenu {...menu} onConnect={connect} onEdit={editConnection} onClose={() => setMenu(null)} />}
    </div>
  );
}
