/** How a face check was made, as it is kept with a presenter. */
export const FACE_METHOD = '本机人脸检测（CPU）'
