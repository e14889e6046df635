import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Media } from "../../../engine/media/api";
import { Project } from "../../../model/project/api";
import { ProjectFile } from "../../../projects/file/api";
import { Projects } from "../../../projects/store/api";
import { mayGiveUpJob } from "../../../shell/leave";
import { UI } from "../../../ui/api";

/** Whether the project has neither layers nor media. */
export const isEmpty = (): boolean => !Project.allLayers().length && !Media.list().length;

export const projectName = (): string =>
  `${util.safeName(Project.getCompData(App.project.rootId)?.comp.name)}.svl`;

export const timeText = (time: number): string => new Date(time).toLocaleString("vi-VN");

const TYPE = "application/x-svl";

/** Opens a stored copy of a project. Asks first if the open project has changes that aren't saved anywhere. */
export async function openKept(blob: Blob, name: string): Promise<boolean> {
  if (!(await mayGiveUpJob("Mở"))) return false;
  const hasUnsavedChanges = App.state.dirty && !isEmpty() && !(await Projects.save());
  const question = "Dự án hiện tại có thay đổi chưa lưu. Vẫn mở dự án khác?";
  if (hasUnsavedChanges && !(await UI.confirm(question, "Mở"))) return false;
  return ProjectFile.openFile(new File([blob], name, { type: TYPE }));
}
