import { ArrowDown, ArrowUp, type LucideIcon, X } from "lucide-react";
import { useText } from "../texts/index.ts";
import { Button, type ButtonProps } from "./button.tsx";

const ICONS = { previous: ArrowUp, next: ArrowDown, close: X };

/** A button that the find bars of the terminal and the editor have in common. */
export function FindButton({ action, ...button }: { action: keyof typeof ICONS } & ButtonProps) {
  const t = useText();
  const Icon = ICONS[action];
  return (
    <Button
      {...button}
      size="compact"
      iconOnly
      icon={<Icon />}
      tooltip={t(`findBar.${action}`)}
      aria-label={t(`findBar.${action}Short`)}
    />
  );
}

interface FindOptionProps {
  icon: LucideIcon;
  label: string;
  isOn: boolean;
  onSet(isOn: boolean): void;
}

export function FindOption({ icon: Icon, label, isOn, onSet }: FindOptionProps) {
  return (
    <Button
      size="compact"
      variant={isOn ? "primary" : "ghost"}
      iconOnly
      icon={<Icon />}
      tooltip={label}
      aria-pressed={isOn}
      onClick={() => onSet(!isOn)}
    />
  );
}
