/*
 * Starts the client: following other windows and keeping the tour request come first, then the app
 * is mounted with store and router.
 */
import { createPinia } from 'pinia';
import { createApp } from 'vue';
import App from './App.vue';
import { keepTourRequest } from './layout/tour.ts';
import { createClientRouter } from './router.ts';
import { followOtherWindows } from './stores/session.ts';

followOtherWindows();
// Before the router reads the address.
keepTourRequest();
createApp(App).use(createPinia()).use(createClientRouter()).mount('#app');
