/** The name of each screen, and what it is opened with. */

/**
 * Every screen by its name, with the module that exports it. `client/subsystems.ts` enters them here.
 * @public
 */
export interface Screens {}

export type ScreenName = keyof Screens
type Draw<Name extends ScreenName> = Screens[Name] extends () => Promise<infer Module>
  ? Module[Name & keyof Module]
  : never
export type Arguments<Name extends ScreenName> =
  Draw<Name> extends (...values: infer Values) => unknown ? Values : never
/** The screens that open without being told what to show. */
export type PlainScreen = { [Name in ScreenName]: [] extends Arguments<Name> ? Name : never }[ScreenName]
