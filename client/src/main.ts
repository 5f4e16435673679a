import { createPinia } from 'pinia';
import { createApp } from 'vue';
import App from './App.vue';
import { createClientRouter } from './router.ts';

createApp(App).use(createPinia()).use(createClientRouter()).mount('#app');
