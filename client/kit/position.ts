/** The position as "longitude,latitude" with its accuracy in metres, or nothing when the device can't tell it in time. */
export function locate(timeout: number, enableHighAccuracy = false) {
  return new Promise<{ coord: string; accuracy: number } | undefined>((done) => {
    if (!navigator.geolocation) return done(undefined)
    navigator.geolocation.getCurrentPosition(
      ({ coords: { longitude, latitude, accuracy } }) =>
        done({ coord: `${longitude.toFixed(5)},${latitude.toFixed(5)}`, accuracy: Math.round(accuracy) }),
      () => done(undefined),
      { timeout, enableHighAccuracy },
    )
  })
}
