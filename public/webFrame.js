// Runs in the frame of a web page, which can't reach the app: tells it which link was tapped.
addEventListener('click', (event) => {
  const address = event.target.closest('a[href]')?.getAttribute('href');
  if (!address) return;
  event.preventDefault();
  if (address.startsWith('#')) document.getElementById(address.slice(1))?.scrollIntoView();
  else parent.postMessage(address, '*');
});
