/**
 * Imports the fire screen's module only when vParkFire is called.
 */
export const screens = {
  vParkFire: () => import('./screen'),
}
