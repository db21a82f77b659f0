/*
 * Shows the floating parts of the kit: a dialog, questions with two or more buttons, a text prompt
 * and a context menu. Questions and prompts return a promise, whose result is written beside the
 * buttons. The dialog and the menu exist only while local state says so, and closing them removes
 * them from the page.
 */
import { Plus, Search } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { Button } from "../kit/button.tsx";
import { ContextMenu, ContextMenuDivider, ContextMenuItem } from "../kit/context-menu.tsx";
import { DialogShell } from "../kit/dialog/dialog-shell.tsx";
import { Field, PropertyGrid } from "../kit/field.tsx";
import { useConfirm } from "../kit/question/use-confirm.tsx";
import { usePrompt } from "../kit/question/use-prompt.tsx";
import { Select } from "../kit/select/select.tsx";
import { TextInput } from "../kit/text-input.tsx";
import { Heading } from "./heading.tsx";

/** Opens whatever floats, and shows the last answer. */
export function Dialogs() {
  const [answer, setAnswer] = useState("");
  const [isOpen, setIsOpen] = useState(false);
  // The place doubles as the open flag: null means that no menu is shown.
  const [menu, setMenu] = useState<{ left: number; top: number } | null>(null);
  // Each hook returns a function that asks and an element that must be rendered, or the question
  // would have nowhere to appear. Both elements are called dialog, hence the new names.
  const { confirm, dialog: question } = useConfirm();
  const { prompt, dialog: request } = usePrompt();

  // String makes any result visible, including false and null, which React would otherwise leave
  // blank.
  const showAnswer = (given: Promise<unknown>) => given.then((value) => setAnswer(String(value)));
  const ask = () =>
    showAnswer(
      confirm({ title: "删除连接", message: "web-01 将移到回收站。\n确定继续吗？", danger: true, confirmText: "删除" }),
    );
  // With its own list of buttons the question can have more than two outcomes. Each button carries
  // a value that tells the answers apart.
  const choose = () =>
    showAnswer(
      confirm({
        title: "保存更改？",
        message: "nginx.conf 有未保存的更改。",
        buttons: [
          { text: "取消", value: "cancel", type: "secondary" },
          { text: "不保存", value: "discard", type: "danger" },
          { text: "保存", value: "save", type: "primary" },
        ],
      }),
    );
  const openMenu = (event: MouseEvent) => {
    // The same handler serves the left and the right button. On a right click this keeps the
    // browser's menu from opening over this one.
    event.preventDefault();
    // Both coordinates are relative to the window, not to the section.
    setMenu({ left: event.clientX, top: event.clientY });
  };

  return (
    <section>
      <Heading>Dialog</Heading>
      <div className="gallery__row" style={{ flexWrap: "wrap" }}>
        <Button variant="secondary" onClick={() => setIsOpen(true)}>
          Dialog
        </Button>
        <Button variant="secondary" onClick={ask}>
          Confirm
        </Button>
        <Button variant="secondary" onClick={choose}>
          Choose
        </Button>
        <Button variant="secondary" onClick={() => showAnswer(prompt("新名称", "web-01"))}>
          Prompt
        </Button>
        <Button variant="secondary" onClick={openMenu} onContextMenu={openMenu}>
          Menu
        </Button>
        <output>{answer}</output>
      </div>
      {isOpen && <ExampleDialog onClose={() => setIsOpen(false)} />}
      {menu && <ExampleMenu place={menu} onClose={() => setMenu(null)} />}
      {question}
      {request}
    </section>
  );
}

/**
 * A dialog with all its regions filled: header actions, section navigation, body and footer. It is
 * mounted anew at each opening, so the section and the group start from their initial values
 * again.
 */
function ExampleDialog({ onClose }: { onClose(): void }) {
  // Marks the selected entry of the navigation only. The body shows the same fields for each
  // section.
  const [section, setSection] = useState("basic");
  const [group, setGroup] = useState("staging");
  // The dialog has a question of its own, rendered inside the shell, so that one can be seen on
  // top of the other. Its answer is not shown.
  const { confirm, dialog: question } = useConfirm();
  return (
    <DialogShell
      title="新建连接"
      onClose={onClose}
      style={{ width: 760, height: 500 }}
      headerActions={
        <>
          <TextInput aria-label="搜索" placeholder="搜索..." />
          <Button iconOnly icon={<Search />} aria-label="搜索" tooltip="搜索" />
          <Button iconOnly icon={<Plus />} aria-label="新建分组" tooltip="新建分组" />
        </>
      }
      sectionNav={
        <nav>
          {["basic", "advanced", "tunnel"].map((id) => (
            <button
              key={id}
              type="button"
              className={`dialog-section-nav-item ${id === section ? "is-selected" : ""}`}
              onClick={() => setSection(id)}
            >
              {id}
            </button>
          ))}
        </nav>
      }
      footer={
        <>
          <Button className="is-start" onClick={onClose}>
            取消
          </Button>
          <Button variant="secondary" onClick={() => confirm({ message: "保存吗？" })}>
            保存
          </Button>
          <Button variant="primary">保存并连接</Button>
        </>
      }
    >
      <PropertyGrid>
        <Field label="名称" htmlFor="dialog-name">
          <TextInput id="dialog-name" defaultValue="staging-03" data-dialog-initial-focus />
        </Field>
        <Field label="分组" htmlFor="dialog-group">
          <Select
            id="dialog-group"
            value={group}
            onChange={setGroup}
            options={["production", "staging", "edge"].map((value) => ({ value, label: value }))}
          />
        </Field>
      </PropertyGrid>
      {question}
    </DialogShell>
  );
}

/**
 * Each enabled item just closes the menu, which the owner does by setting the place back to null.
 * The disabled item has no handler.
 */
function ExampleMenu({ place, onClose }: { place: { left: number; top: number }; onClose(): void }) {
  return (
    <ContextMenu style={place} onClose={onClose}>
      <ContextMenuItem onClick={onClose}>连接</ContextMenuItem>
      <ContextMenuItem onClick={onClose}>编辑</ContextMenuItem>
      <ContextMenuItem disabled>克隆</ContextMenuItem>
      <ContextMenuItem onClick={onClose}>重命名</ContextMenuItem>
      <ContextMenuDivider />
      <ContextMenuItem className="tree-context-menu-item--danger" onClick={onClose}>
        删除
      </ContextMenuItem>
    </ContextMenu>
  );
}
