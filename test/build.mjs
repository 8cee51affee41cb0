/** Builds what the roads drive, once for all of them. */
export { build as default } from '../scripts/build.mjs'
