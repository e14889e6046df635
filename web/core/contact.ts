/**
 * The phone number and chat link of support, which the editor, the installation guide and the desktop host show.
 * Replace both placeholders before you hand the program to users.
 */
export const CONTACT = {
  phone: "0000 000 000",
  url: "https://zalo.me/",
};
