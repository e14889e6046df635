import "../store/api";

declare module "../../core/ports" {
  interface ProjectsApi {
    /** Stores the open project, then shows all projects over the whole window. */
    showHome(): Promise<void>;
    hideHome(): void;
    homeOpen(): boolean;
    /** Fills the screen again. */
    refresh(): Promise<void>;
  }
}
