import { Router } from 'express';

export const importsRoutes = Router();
