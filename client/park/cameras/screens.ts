/**
 * Imports a camera screen's module only when its entry is called.
 */
export const screens = {
  vParkCam: () => import('./cameras'),
  vStoreCam: () => import('./store-cameras'),
}
