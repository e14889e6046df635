/** Names of software renderers, which imitate a graphics card on the processor. */
export const IMITATED_CARD = /swiftshader|llvmpipe|softpipe|basic render/i;
