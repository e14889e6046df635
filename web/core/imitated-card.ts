/** Names of the programs by which a processor imitates a graphics card. */
export const IMITATED_CARD = /swiftshader|llvmpipe|softpipe|basic render/i;
