import "../store/api";

declare module "../../core/ports" {
  interface ProjectsApi {
    /** Stores the open project, then shows the list of all projects over the whole window. */
    showHome(): Promise<void>;
    hideHome(): void;
    homeOpen(): boolean;
    /** Reads the list of projects again and redraws it. */
    refresh(): Promise<void>;
  }
}
