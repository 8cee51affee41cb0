/** What is made of an object is made once, and kept as long as the object itself. */
export function madeOnce<Source extends object, Made>(make: (source: Source) => Made) {
  const known = new WeakMap<Source, Made>()
  return (source: Source) => {
    let made = known.get(source)
    if (made === undefined) known.set(source, (made = make(source)))
    return made
  }
}
