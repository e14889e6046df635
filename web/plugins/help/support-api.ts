import type { OpenExternalReply } from "../../../main/bridge-types";
import type { DialogHandle } from "../../ui/api";

declare module "../../shell/api" {
  interface SupportApi {
    phone: string;
    /** Address of the chat with support. */
    url: string;
    /** Label of commands and buttons that open a chat with the people who support this program. */
    label: string;
    guideUrl: string;
    /** The dialog with this program's installation guide that was opened last. */
    guideDialog?: DialogHandle;
    /**
     * Opens a web page in the user's browser to chat with the people who support this program. `win` is false if the
     * browser has blocked the new window.
     */
    open(): Promise<OpenExternalReply & { win?: boolean }>;
  }
}
