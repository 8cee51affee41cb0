declare const BACKEND_ORIGIN: string

/** The back end's address of a path that begins with "/". */
export function backend(path: string) {
  return BACKEND_ORIGIN + path
}
