import { FolderClosed, Unplug } from "lucide-react";
import { ContentState } from "../content-state.tsx";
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
    </section>
  );
}
