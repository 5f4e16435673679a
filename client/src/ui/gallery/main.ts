import { createApp } from 'vue';
import { createMemoryHistory, createRouter } from 'vue-router';
import Gallery from './Gallery.vue';

// Developers open it at /app/gallery.html while the client runs in development; no build contains it.
const router = createRouter({
  history: createMemoryHistory(),
  routes: [{ path: '/:page*', component: { render: () => null } }],
});
document.documentElement.dataset.theme = 'light';
createApp(Gallery).use(router).mount('#app');
