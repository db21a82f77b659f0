import { Eye, EyeOff } from "lucide-react";
import { type ComponentProps, useState } from "react";
import { useText } from "../texts/index.ts";
import { Button } from "./button.tsx";
import { TextInput } from "./text-input.tsx";
import "./password-input.css";

interface PasswordInputProps extends Omit<ComponentProps<typeof TextInput>, "type"> {
  /** For a caller that keeps it longer than the field is there; otherwise the field keeps it itself. */
  isVisible?: boolean;
  onVisibilityChange?(isVisible: boolean): void;
  /**
   * For a field that is followed by another one of its kind, with which it shares its visibility. Whoever types both
   * passwords in one go must not type the second on this one's eye, where a space shows the first.
   */
  tabSkipsEye?: boolean;
}

/** A field for a secret. Its characters are hidden until the user wants to see them. */
export function PasswordInput(props: PasswordInputProps) {
  const { isVisible: isShown, onVisibilityChange, tabSkipsEye, ...attributes } = props;
  const t = useText();
  const [isShownHere, setShownHere] = useState(false);
  const isVisible = isShown ?? isShownHere;
  const setVisible = onVisibilityChange ?? setShownHere;
  const name = t(isVisible ? "security.hidePassword" : "security.showPassword");
  return (
    <div className="ui-password">
      <TextInput autoComplete="off" spellCheck={false} {...attributes} type={isVisible ? "text" : "password"} />
      <Button
        iconOnly
        size="compact"
        icon={isVisible ? <EyeOff aria-hidden="true" /> : <Eye aria-hidden="true" />}
        tooltip={name}
        aria-label={name}
        disabled={attributes.disabled}
        tabIndex={tabSkipsEye ? -1 : undefined}
        onClick={() => setVisible(!isVisible)}
      />
    </div>
  );
}
