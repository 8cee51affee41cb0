/** The player's build without subtitles and copy protection, a third smaller. It brings no types of its own. */
declare module 'hls.js/light' {
  export { default } from 'hls.js'
}
