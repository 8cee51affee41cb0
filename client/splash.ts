/** What the cover of the application page does before that starts and takes it away. */
// On a busy phone, it may have gone already.
document.getElementById('tip')?.replaceChildren('正在启动…')
// Whoever is signed in goes on with the subsystems, and everybody else needs only the sign-in card.
if (localStorage.getItem('ly_token'))
  for (const link of document.querySelectorAll<HTMLLinkElement>('link.session'))
    link.rel = link.as === 'style' ? 'preload' : 'modulepreload'
