import type { Layer as Node } from "ag-psd";

/**
 * PSD groups that were created for layer names with slashes: "Đầu/Mắt" creates the group "Đầu". Following layers
 * whose names begin with "Đầu/" are added to this group, but not to other groups with the same name.
 */
const groupsFromNames = new WeakSet<Node>();

/**
 * Adds a PSD layer or group on top of a list. A name such as "Đầu/Mắt" puts the layer into the group "Đầu".
 * Neighbouring layers with the same group name share one group.
 */
export function insert(node: Node, list: Node[]): void {
  const name = node.name ?? "";
  const slash = name.indexOf("/");
  if (slash < 0) {
    list.push(node);
    return;
  }
  const [outer, inner] = [name.slice(0, slash), name.slice(slash + 1)];
  const last = list.at(-1);
  const open = last && groupsFromNames.has(last) && last.name === outer ? last : null;
  const group: Node = open ?? { name: outer, children: [], opened: true };
  if (!open) {
    groupsFromNames.add(group);
    list.push(group);
  }
  node.name = inner;
  insert(node, group.children!);
}
