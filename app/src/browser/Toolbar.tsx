import { ArrowLeft, ArrowRight, ArrowUpRight, CircleX, Plus, RotateCw, X } from "lucide-react";
import type { Ref } from "react";
import type { Tab } from "@/api/task/browser";
import { IconButton } from "@/kit";
import { keyHint } from "@/lib/keys";
import { openOutside } from "@/lib/native";
import { AddressField } from "./AddressField";
import { useBrowser } from "./useBrowser";
import { addressOf, isWebAddress } from "./wording";

interface ToolbarProps {
  tab?: Tab;
  addressRef: Ref<HTMLInputElement>;
  onClose(): void;
}

export function Toolbar({ tab, addressRef, onClose }: ToolbarProps) {
  const { send, openTab } = useBrowser();
  const address = addressOf(tab);
  const command = (type: "back" | "forward" | "stop" | "reload") => () => tab && send({ type, tab: tab.id });
  return (
    <div className="flex h-11 shrink-0 items-center gap-0.5 border-b pr-2.5 pl-2">
      <IconButton size="small" icon={ArrowLeft} label="Back" disabled={!tab?.canBack} onClick={command("back")} />
      <IconButton
        size="small"
        icon={ArrowRight}
        label="Forward"
        disabled={!tab?.canForward}
        onClick={command("forward")}
      />
      {tab?.loading ? (
        <IconButton size="small" icon={CircleX} label="Stop" onClick={command("stop")} />
      ) : (
        <IconButton size="small" icon={RotateCw} label="Reload" disabled={!tab} onClick={command("reload")} />
      )}
      <AddressField
        ref={addressRef}
        label="Address"
        placeholder="Search, or type an address, a file or a folder"
        address={address}
        className="mx-1 flex-1"
      />
      <IconButton size="small" icon={Plus} label="New tab" title={`New tab (${keyHint("Mod+t")})`} onClick={openTab} />
      {isWebAddress(address) && (
        <IconButton
          size="small"
          icon={ArrowUpRight}
          label="Open in your browser"
          title="Open this page in your own browser"
          onClick={() => openOutside(address)}
        />
      )}
      <IconButton size="small" icon={X} label="Close panel" onClick={onClose} />
    </div>
  );
}
