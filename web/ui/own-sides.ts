/**
 * Help text about left and right: they are the character's own sides, which people often confuse with the
 * viewer's.
 */
export const OWN_SIDES =
  "Trái / phải là của nhân vật, không phải của người xem: ở chính diện, tay trái nằm bên phải màn hình.";
