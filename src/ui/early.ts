/**
 * Runs while the browser still reads the page's script, when the page's own thread has nothing to do. Finding the fonts
 * and the names of days costs it most the first time, and would hold up the first picture.
 */
new Intl.DateTimeFormat().format();

const sample = document.createElement('p');
sample.innerHTML = 'Inbox <b>Inbox</b>';
document.body.append(sample);
sample.getBoundingClientRect();
sample.remove();
