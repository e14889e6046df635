import type { OpenExternalReply } from "../../../main/bridge-types";
import type { DialogHandle } from "../../ui/api";

declare module "../../shell/api" {
  interface SupportApi {
    phone: string;
    /** The chat with support. */
    url: string;
    /** What commands and buttons that open the chat are called. */
    label: string;
    guideUrl: string;
    /** The guide that was opened last. */
    guideDialog?: DialogHandle;
    /** Opens the chat in the user's browser; `win`: a browser's page could open a window for it. */
    open(): Promise<OpenExternalReply & { win?: boolean }>;
  }
}
