import { Eye, EyeOff } from "lucide-react";
import { type ComponentProps, useState } from "react";
import { useText } from "../texts/index.ts";
import { Button } from "./button.tsx";
import { TextInput } from "./text-input.tsx";
import "./password-input.css";

/** A field for a secret. Its characters are hidden until the user wants to see them. */
export function PasswordInput(attributes: Omit<ComponentProps<typeof TextInput>, "type">) {
  const t = useText();
  const [isVisible, setVisible] = useState(false);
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
        onClick={() => setVisible(!isVisible)}
      />
    </div>
  );
}
