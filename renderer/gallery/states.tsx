import { FolderClosed, Unplug } from "lucide-react";
import { ContentState } from "../kit/content-state.tsx";
import { Heading } from "./heading.tsx";

export function States() {
  return (
    <section>
      <Heading>ContentState</Heading>
      <div className="gallery__surface">
        <ContentState icon={FolderClosed} title="此目录为空" />
      </div>
      <div className="gallery__surface">
        <ContentState icon={Unplug} title="服务器未连接" detail="重新连接后将自动读取目录" />
      </div>
      <p className="gallery__row">
        <span title="由浏览器给出的标题" data-tooltip="由工具提示给出的说明">
          data-tooltip
        </span>
        <button type="button" title="只有标题">
          <Unplug aria-hidden="true" />
        </button>
        <button type="button" data-tooltip="文字按钮的说明">
          title
        </button>
      </p>
    </section>
  );
}
