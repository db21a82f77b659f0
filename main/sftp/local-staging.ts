import { unlink } from "../utils/drive-files.ts";

/** Returns whether the file was removed. Pass only paths that `resolveDiscardableStagingPath` returned. */
export const removeManagedStagingFile = (stagingPath: string): Promise<boolean> =>
  unlink(stagingPath).then(
    () => true,
    () => false,
  );
