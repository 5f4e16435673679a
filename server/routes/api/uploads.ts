import { Router } from 'express';

export const uploadsRoutes = Router();
