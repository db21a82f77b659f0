import type { ComponentProps } from "react";
import { joinClasses } from "./join-classes.ts";
import "./table.css";

/** A short striped table. Cells with the class `is-number` stand right. */
export function Table({ className, ...attributes }: ComponentProps<"table">) {
  return <table {...attributes} className={joinClasses("ui-table", className)} />;
}
