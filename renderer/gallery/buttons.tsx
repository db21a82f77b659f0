/*
 * Shows a table of button samples, with one row for each variant plus an icon button, and one
 * column for each state.
 */
import { RotateCw } from "lucide-react";
import { Button, type ButtonProps } from "../kit/button.tsx";
import { useText } from "../texts/index.ts";
import { Heading } from "./heading.tsx";

/**
 * The constant assertion keeps the literal types, which the variant property of a button needs.
 */
const VARIANTS = ["primary", "secondary", "ghost", "danger"] as const;

const STATES: ButtonProps[] = [{}, { selected: true }, { disabled: true }, { loading: true }];

export function Buttons() {
  const t = useText();
  const reload = t("errorBoundary.retry");
  return (
    <section>
      <Heading>Button</Heading>
      <div className="gallery__buttons">
        {VARIANTS.map((variant) => (
          <Row key={variant} name={variant} button={{ variant, children: t("confirm.ok") }} />
        ))}
        <Row name="icon" button={{ iconOnly: true, icon: <RotateCw />, tooltip: reload, "aria-label": reload }} />
      </div>
    </section>
  );
}

/**
 * The state is spread last, so it wins over the row's own properties. Its property names serve as
 * the key, which requires each state to have a different set.
 */
function Row({ name, button }: { name: string; button: ButtonProps }) {
  return (
    <>
      <span>{name}</span>
      {STATES.map((state) => (
        <Button key={Object.keys(state).join()} {...button} {...state} />
      ))}
    </>
  );
}
