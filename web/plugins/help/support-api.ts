import type { OpenExternalReply } from "../../../main/bridge-types";
import type { DialogHandle } from "../../ui/api";

declare module "../../shell/api" {
  interface SupportApi {
    phone: string;
    /** Address of the chat with support. */
    url: string;
    /** Label of commands and buttons that open the chat. */
    label: string;
    guideUrl: string;
    /** The most recently opened installation guide. */
    guideDialog?: DialogHandle;
    /** Opens the chat in the user's browser. `win` tells whether the page could open a window for it. */
    open(): Promise<OpenExternalReply & { win?: boolean }>;
  }
}
