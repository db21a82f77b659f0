interface MenuActions {
  /** Shows the submenu of an entry, or hides the one shown. */
  showSubmenu(entry: string | null): void;
  /** Closes the menu and gives the focus to its trigger. */
  close(): void;
}

/** Works the menu with the keyboard; handles every key of the page while it is open. */
export function handleMenuKey(event: KeyboardEvent, menu: HTMLElement, { showSubmenu, close }: MenuActions): void {
  const submenu = menu.querySelector<HTMLElement>('[role="menu"]');
  const focused = document.activeElement as HTMLElement;

  const leaveSubmenu = () => {
    submenu?.parentElement?.querySelector<HTMLElement>("[data-submenu]")?.focus();
    showSubmenu(null);
  };

  switch (event.key) {
    case "Tab":
      // Closing focuses the trigger; the browser then moves the focus on from there.
      close();
      return;
    case "Escape":
      if (submenu) leaveSubmenu();
      else close();
      break;
    case "ArrowDown":
    case "ArrowUp":
      moveFocus(focused, event.key === "ArrowDown" ? 1 : -1);
      break;
    case "ArrowRight":
      if (!focused.dataset.submenu) return;
      showSubmenu(focused.dataset.submenu);
      requestAnimationFrame(() => menu.querySelector<HTMLElement>(':scope [role="menu"] [role^="menuitem"]')?.focus());
      break;
    case "ArrowLeft":
      if (!submenu?.contains(focused)) return;
      leaveSubmenu();
      break;
    default:
      return;
  }
  event.preventDefault();
}

/** To the next entry of the same menu, around its ends. */
function moveFocus(focused: HTMLElement, step: 1 | -1): void {
  const menu = focused.closest('[role="menu"]');
  if (!menu) return;
  const entries = [...menu.querySelectorAll<HTMLElement>('[role^="menuitem"]:enabled')].filter(
    (entry) => entry.closest('[role="menu"]') === menu,
  );
  entries.at((entries.indexOf(focused) + step) % entries.length)?.focus();
}
