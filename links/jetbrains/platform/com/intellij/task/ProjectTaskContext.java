package com.intellij.task;

public class ProjectTaskContext {}
