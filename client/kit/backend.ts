declare const BACKEND_ORIGIN: string

/** The back end's address of a path that begins with "/". */
export function backend(path: string) {
  return BACKEND_ORIGIN + path
}

/** The same as a whole address, for people and devices outside the application. */
export function backendAddress(path: string) {
  return new URL(backend(path), location.href).href
}
