/** The address of the application's mark, drawn for 16 pixels; it follows the theme around it. */
export { default as brandMark } from "../../resources/icons/brand-mark.svg";
