import { CircleAlert, Globe, LocateFixed, Search } from "lucide-react";
import { Button } from "../../kit/button.tsx";
import { ContentState } from "../../kit/content-state.tsx";
import { DialogShell } from "../../kit/dialog/dialog-shell.tsx";
import { LoadingSpinner } from "../../kit/progress.tsx";
import { TextInput } from "../../kit/text-input.tsx";
import { useAppStore } from "../../state/app-store.ts";
import type { DialogProps } from "../../state/open-dialog.ts";
import { useText } from "../../texts/index.ts";
import { IpResult } from "./ip-result.tsx";
import { type IpLookup, useIpLookup } from "./use-ip-lookup.ts";
import "../network.css";

/** Where an address is, who runs it, and how long a ping takes. */
export function IpDetailDialog({ onClose }: DialogProps) {
  const t = useText();
  const { input, setInput, lookup, search, detectMyIp } = useIpLookup(useAppStore.getState().ipDetailTarget);
  return (
    <DialogShell
      title={t("ipDetail.title")}
      className="ip-detail"
      contentClassName="ip-detail__body"
      onClose={onClose}
      formProps={{
        onSubmit(event) {
          event.preventDefault();
          void search(input);
        },
      }}
      footer={
        <Button variant="secondary" onClick={onClose}>
          {t("ipDetail.close")}
        </Button>
      }
    >
      <div className="ip-detail__search">
        <TextInput
          value={input}
          placeholder={t("ipDetail.placeholder")}
          aria-label={t("ipDetail.ipAddress")}
          spellCheck={false}
          onChange={(event) => setInput(event.target.value)}
        />
        <Button
          iconOnly
          variant="secondary"
          tooltip={t("ipDetail.search")}
          type="submit"
          icon={<Search aria-hidden="true" />}
        />
        <Button
          iconOnly
          variant="secondary"
          tooltip={t("ipDetail.detectMyIp")}
          icon={<LocateFixed aria-hidden="true" />}
          onClick={() => void detectMyIp()}
        />
      </div>
      <div className="ip-detail__content" aria-live="polite">
        <LookupView {...lookup} />
      </div>
    </DialogShell>
  );
}

function LookupView(lookup: IpLookup) {
  const t = useText();
  if (lookup.isLoading) return <ContentState icon={Spinner} title={t("ipDetail.loading")} />;
  if (lookup.address) return <IpResult {...lookup} />;
  if (lookup.geo === null) return <ContentState icon={CircleAlert} title={t("ipDetail.lookupFailed")} />;
  return <ContentState icon={Globe} title={t("ipDetail.introInput")} detail={t("ipDetail.introDetect")} />;
}

const Spinner = () => <LoadingSpinner className="ip-detail__spinner" />;
