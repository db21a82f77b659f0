import { useEffect, useState } from "react";
import { toLocalAssetUrl } from "../state/local-asset-url.ts";

/** The address of the picture behind the terminals, as soon as it has loaded. A picture that fails is none. */
export function useBackgroundPicture(setting: string | null | undefined): string | null {
  const [address, setAddress] = useState<string | null>(null);
  useEffect(() => {
    let isCurrent = true;
    const picture = setting ? loadPicture(setting).catch(() => null) : Promise.resolve(null);
    void picture.then((loaded) => isCurrent && setAddress(loaded));
    return () => {
      isCurrent = false;
    };
  }, [setting]);
  return address;
}

async function loadPicture(setting: string): Promise<string> {
  const image = new Image();
  image.src = await pictureAddress(setting);
  await image.decode();
  return image.src;
}

async function pictureAddress(setting: string): Promise<string> {
  if (/^(?:zyravik-local:\/\/|https?:)/i.test(setting)) return setting;
  if (/^(?:[a-z]:)?[\\/]/i.test(setting)) return toLocalAssetUrl(setting);
  return toLocalAssetUrl(`${await window.zyravik.system.getBgPath()}/${setting}`);
}
