/** What people get wrong about names with a side. */
export const OWN_SIDES =
  "Trái / phải là của nhân vật, không phải của người xem: ở chính diện, tay trái nằm bên phải màn hình.";
