/*
 * Shows samples of the controls for choosing, followed by the progress displays. Each working
 * control is tied to a local state, so it responds as in real use without affecting anything
 * beyond this section.
 */
import { useState } from "react";
import { IpQuickActions } from "../kit/ip-quick-actions.tsx";
import { Needle } from "../kit/needle.tsx";
import { LoadingSpinner, PanelProgress } from "../kit/progress.tsx";
import { SegmentedControl } from "../kit/segmented-control.tsx";
import { Select } from "../kit/select/select.tsx";
import { Switch } from "../kit/switch.tsx";
import { Heading } from "./heading.tsx";

/**
 * The used figure is the share of 8 threads written out by hand: 0.31 × 8 = 2.48. The shares lie
 * below, between and above the marks 0.6 and 0.85, one for each tone. The tone is also the React
 * key, so it must not repeat.
 */
const LOADS = [
  { share: 0.31, tone: "green", used: "2.48" },
  { share: 0.72, tone: "orange", used: "5.76" },
  { share: 0.93, tone: "red", used: "7.44" },
] as const;

/**
 * The labels are single characters for the compact control, and the tooltips carry the full
 * meaning.
 */
const SIZES = [
  { value: "s", label: "小", tooltip: "紧凑窗口 1100×720" },
  { value: "m", label: "中", tooltip: "标准窗口 1320×840" },
  { value: "l", label: "大", tooltip: "宽屏窗口 1600×960" },
];

export function ChoicesAndProgress() {
  // Each initial value has to match one of its control's options, as files, m and eth0 do, so that
  // something is selected at first.
  const [panel, setPanel] = useState("files");
  const [size, setSize] = useState("m");
  // One switch starts on and the other off, which shows both positions at once. The third is fixed
  // at off and disabled, so its handler does nothing.
  const [follows, setFollows] = useState(true);
  const [compresses, setCompresses] = useState(false);
  const [target, setTarget] = useState("eth0");
  return (
    <section>
      <Heading>Choice</Heading>
      <div className="gallery__row">
        <SegmentedControl
          label="Panel"
          value={panel}
          onChange={setPanel}
          options={[
            { value: "files", label: "文件" },
            { value: "commands", label: "命令" },
          ]}
        />
        <SegmentedControl label="Size" compact value={size} onChange={setSize} options={SIZES} />
        <Select
          ariaLabel="Interface"
          density="inline"
          menuAlign="end"
          value={target}
          onChange={setTarget}
          options={["eth0", "eth1", "wlan0"].map((value) => ({ value, label: value }))}
        />
      </div>
      <div className="gallery__row">
        <Switch checked={follows} onChange={setFollows} label="跟随目录" tooltip="文件管理跟随终端目录" />
        <Switch checked={compresses} onChange={setCompresses} label="压缩" />
        <Switch checked={false} onChange={() => {}} label="代理" disabled />
      </div>
      <Heading>Progress</Heading>
      {LOADS.map(({ share, tone, used }) => (
        <div key={tone} style={{ fontSize: "var(--text-small)", marginBottom: "var(--space-8)" }}>
          <div style={{ display: "flex", justifyContent: "space-between" }}>
            <span>{share * 100}%</span>
            <span>{used}/共8线程</span>
          </div>
          <Needle share={share} tone={tone} marks={[0.6, 0.85]} />
        </div>
      ))}
      <div className="gallery__row">
        198.51.100.24
        <IpQuickActions onLookup={() => {}} onPing={() => {}} onTrace={() => {}} />
        <LoadingSpinner />
      </div>
      <div className="gallery__surface" style={{ height: 24 }}>
        <PanelProgress />
      </div>
    </section>
  );
}
