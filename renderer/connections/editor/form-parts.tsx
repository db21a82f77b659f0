import { Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "../../kit/button.tsx";
import { FormSection } from "../../kit/field.tsx";
import { Switch } from "../../kit/switch.tsx";
import { useText } from "../../texts/index.ts";

interface FeatureProps {
  id: string;
  label: string;
  tooltip?: string;
  isOn: boolean;
  onChange(isOn: boolean): void;
  /** Drawn while it is on. */
  children?: ReactNode;
}

/** Something that is switched on before it can be set up. */
export function Feature({ id, label, tooltip, isOn, onChange, children }: FeatureProps) {
  return (
    <FormSection
      className="connection-dialog__feature"
      title={<Switch id={id} label={label} tooltip={tooltip} checked={isOn} onChange={onChange} />}
    >
      {isOn && children}
    </FormSection>
  );
}

interface ListItemProps {
  title: string;
  /** The id of what is said about the whole item. */
  describedBy?: string;
  /** Beside the title. */
  actions?: ReactNode;
  /** Without it, the item has no button for deleting it. */
  onDelete?(): void;
  children: ReactNode;
}

/** One of several records of the same kind, such as a tunnel. */
export function ListItem({ title, describedBy, actions, onDelete, children }: ListItemProps) {
  const t = useText();
  const deleteText = t("connectionDialog.delete");
  return (
    <fieldset className="connection-dialog__item" aria-label={title} aria-describedby={describedBy}>
      <header>
        <h4>{title}</h4>
        {actions}
        {onDelete && (
          <Button
            iconOnly
            size="compact"
            icon={<Trash2 aria-hidden="true" />}
            tooltip={deleteText}
            aria-label={deleteText}
            onClick={({ currentTarget }) => {
              focusBeside(currentTarget.closest("fieldset"));
              onDelete();
            }}
          />
        )}
      </header>
      {children}
    </fieldset>
  );
}

/** Moves the focus beside an item that is about to go. */
function focusBeside(item: Element | null): void {
  const neighbour = item?.nextElementSibling ?? item?.previousElementSibling;
  const control = neighbour?.matches("button") ? neighbour : neighbour?.querySelector("input, button");
  (control as HTMLElement | null | undefined)?.focus();
}
