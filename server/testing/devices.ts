/** A device as its form saves it. */
export const FAN = {
  name: '风机',
  cat: '风机',
  brand: '',
  model: '',
  kw: 3,
  val: 0,
  step: '',
  line: '',
  y: '',
  cycle: 7,
}
