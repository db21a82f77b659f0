import { z } from "zod";
import { MAX_QUICK_COMMAND_NAME_LENGTH } from "../limits.ts";
import { identifier, text } from "./rules.ts";

export const quickCommandSchema = z.strictObject({
  id: identifier,
  name: text(MAX_QUICK_COMMAND_NAME_LENGTH, 1),
  command: text(1_048_576, 1),
  description: text(4096).optional(),
  parameters: z.array(text(256)).max(256),
  groupId: identifier.optional(),
  shortcut: text(128).optional(),
  createdAt: z.number(),
  sortOrder: z.number().optional(),
});

export const quickCommandGroupSchema = z.strictObject({
  id: identifier,
  name: text(MAX_QUICK_COMMAND_NAME_LENGTH, 1),
  expanded: z.boolean(),
  sortOrder: z.number().optional(),
});

export type QuickCommand = z.infer<typeof quickCommandSchema>;
export type QuickCommandGroup = z.infer<typeof quickCommandGroupSchema>;
