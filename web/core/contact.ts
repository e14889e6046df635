/**
 * Where users reach support: the only place to set it. Editor, installation guide and desktop host show and open what
 * stands here. Whoever hands the program to users enters their own number and chat link.
 */
export const CONTACT = {
  phone: "0000 000 000",
  url: "https://zalo.me/",
};
